"""Defines the protobuf messages, the constants and the framing of Drill's RPC protocol."""
from google.protobuf import descriptor_pb2, descriptor_pool, message_factory
from google.protobuf.message import DecodeError  # noqa: F401

# Each message lists its fields as "number name type"; a * after the type marks a repeated field. Enumerations are
# declared as int32, which has the same wire format.
_MESSAGES = {
    "Envelope": "1 header Header, 2 body bytes, 3 data bytes",
    "Header": "1 mode int32, 2 coordination_id int32, 3 rpc_type int32",
    "Ok": "1 ok bool",
    "Credentials": "1 user_name string",
    "Property": "1 key string, 2 value string",
    "Properties": "1 properties Property*",
    "Infos": "1 name string, 2 version string, 3 major uint32, 4 minor uint32, 5 patch uint32, 6 application string,"
             "7 build uint32, 8 qualifier string",
    "UserToBitHandshake": "1 channel int32, 2 support_listening bool, 3 rpc_version int32, 4 credentials Credentials,"
                          "5 properties Properties, 6 support_complex_types bool, 7 support_timeout bool,"
                          "8 client_infos Infos, 9 sasl_support int32",
    "BitToUserHandshake": "2 rpc_version int32, 3 status int32, 4 error_id string, 5 error_message string,"
                          "6 server_infos Infos, 7 mechanisms string*, 8 supported_methods int32*, 9 encrypted bool,"
                          "10 max_wrapped_size int32",
    "SaslMessage": "1 mechanism string, 2 data bytes, 3 status int32",
    "QueryId": "1 part1 sfixed64, 2 part2 sfixed64, 3 text string",
    "Handle": "1 server_info bytes",
    "RunQuery": "1 results_mode int32, 2 type int32, 3 plan string, 5 handle Handle",
    "Cause": "1 class string, 2 message string, 4 cause Cause",
    "Place": "2 start_column int32, 3 start_row int32, 4 end_column int32, 5 end_row int32",
    "Error": "1 error_id string, 3 type int32, 4 message string, 5 exception Cause, 6 places Place*",
    "QueryResult": "1 state int32, 2 query_id QueryId, 3 errors Error*",
    "MajorType": "1 minor_type int32, 2 mode int32, 3 width int32, 4 precision int32, 5 scale int32",
    "Name": "2 name string",
    "Field": "1 type MajorType, 2 name Name, 3 children Field*, 4 value_count int32, 5 var_byte_length int32,"
             "7 buffer_length int32",
    "RecordBatch": "1 record_count int32, 2 fields Field*, 3 selection_vector bool",
    "QueryData": "1 query_id QueryId, 2 row_count int32, 3 batch RecordBatch",
    "Prepare": "1 sql string",
    "Column": "1 catalog string, 2 schema string, 3 table string, 4 name string, 5 label string, 6 data_type string,"
              "7 nullable bool, 8 precision int32, 9 scale int32, 10 signed bool, 11 display_size int32,"
              "12 aliased bool, 13 searchability int32, 14 updatability int32, 15 auto_increment bool,"
              "16 case_sensitivity bool, 17 sortable bool",
    "PreparedStatement": "1 columns Column*, 2 handle Handle",
    "Prepared": "1 status int32, 2 statement PreparedStatement, 3 error Error",
    "Filter": "1 pattern string, 2 escape string",
    "GetMetadata": "1 catalog Filter, 2 schema Filter, 3 table Filter, 4 column Filter",
    "GetTables": "1 catalog Filter, 2 schema Filter, 3 table Filter, 4 types string*",
    "CatalogRecord": "1 name string, 2 description string, 3 connect string",
    "SchemaRecord": "1 catalog string, 2 name string, 3 owner string, 4 type string, 5 mutable string",
    "TableRecord": "1 catalog string, 2 schema string, 3 name string, 4 type string",
    "ColumnRecord": "1 catalog string, 2 schema string, 3 table string, 4 name string, 5 ordinal_position int32,"
                    "6 default string, 7 nullable bool, 8 data_type string, 9 char_max_length int32,"
                    "10 char_octet_length int32, 11 numeric_precision int32, 12 numeric_radix int32,"
                    "13 numeric_scale int32, 14 date_time_precision int32, 15 interval_type string,"
                    "16 interval_precision int32, 17 column_size int32",
    "Catalogs": "1 status int32, 2 records CatalogRecord*, 3 error Error",
    "Schemas": "1 status int32, 2 records SchemaRecord*, 3 error Error",
    "Tables": "1 status int32, 2 records TableRecord*, 3 error Error",
    "Columns": "1 status int32, 2 records ColumnRecord*, 3 error Error",
    "Convert": "1 from int32, 2 to int32",
    "ServerMeta": "1 all_tables_selectable bool, 2 blob_included_in_max_row_size bool, 3 catalog_at_start bool,"
                  "4 catalog_separator string, 5 catalog_term string, 6 collate int32*, 7 column_aliasing bool,"
                  "8 convert Convert*, 9 correlation_names int32, 10 date_time_functions string*,"
                  "11 date_time_literals int32*, 12 group_by int32, 13 identifier_case int32,"
                  "14 identifier_quote string, 15 like_escape_clause bool, 16 max_binary_literal uint32,"
                  "17 max_catalog_name uint32, 18 max_char_literal uint32, 19 max_column_name uint32,"
                  "20 max_columns_in_group_by uint32, 21 max_columns_in_order_by uint32,"
                  "22 max_columns_in_select uint32, 23 max_cursor_name uint32, 24 max_lob_size uint32,"
                  "25 max_row_size uint32, 26 max_schema_name uint32, 27 max_statement_length uint32,"
                  "28 max_statements uint32, 29 max_table_name uint32, 30 max_tables_in_select uint32,"
                  "31 max_user_name uint32, 32 null_collation int32, 33 null_plus_non_null_equals_null bool,"
                  "34 numeric_functions string*, 35 order_by int32*, 36 outer_joins int32*,"
                  "37 quoted_identifier_case int32, 38 read_only bool, 39 schema_term string,"
                  "40 search_escape string, 41 select_for_update bool, 42 special_characters string,"
                  "43 sql_keywords string*, 44 string_functions string*, 45 subqueries int32*,"
                  "46 system_functions string*, 47 table_term string, 48 transactions bool, 49 unions int32*,"
                  "50 current_schema string",
    "Endpoint": "1 address string, 2 user_port int32, 3 control_port int32, 4 data_port int32, 6 version string,"
                "7 state int32, 8 http_port int32",
    "ServiceInstance": "1 id string, 2 time int64, 3 endpoint Endpoint",
    "ServerMetaResponse": "1 status int32, 2 meta ServerMeta, 3 error Error",
}


def _make_messages():
    field = descriptor_pb2.FieldDescriptorProto
    file = descriptor_pb2.FileDescriptorProto(name="drill.proto", package="drill", syntax="proto2")
    for name, fields in _MESSAGES.items():
        message = file.message_type.add(name=name)
        for number, field_name, kind in (entry.split() for entry in fields.split(",")):
            label = field.LABEL_REPEATED if kind.endswith("*") else field.LABEL_OPTIONAL
            kind = kind.rstrip("*")
            type_ = {"type": field.TYPE_MESSAGE, "type_name": ".drill." + kind} if kind in _MESSAGES else \
                {"type": getattr(field, "TYPE_" + kind.upper())}
            message.field.add(name=field_name, number=int(number), label=label, **type_)
    pool = descriptor_pool.DescriptorPool()
    pool.Add(file)
    factory = message_factory.MessageFactory(pool)
    return {name: factory.GetPrototype(pool.FindMessageTypeByName("drill." + name)) for name in _MESSAGES}


globals().update(_make_messages())

REQUEST, RESPONSE, FAILURE, PING, PONG = range(5)  # RPC modes

# RPC types
HANDSHAKE, ACKNOWLEDGE, RUN_QUERY, CANCEL, DATA, QUERY_ID = 0, 1, 3, 4, 6, 7
GET_SERVER_META, SERVER_META, RESULT = 8, 9, 10
GET_CATALOGS, GET_SCHEMAS, GET_TABLES, GET_COLUMNS, CATALOGS, SCHEMAS, TABLES, COLUMNS = range(14, 22)
PREPARE, PREPARED, SASL = 22, 23, 24

OK, FAILED = 1, 2  # the status of a response


def to_varint(number):
    result = bytearray()
    while number > 0x7F:
        result.append(number & 0x7F | 0x80)
        number >>= 7
    result.append(number)
    return bytes(result)


def to_wire(mode, coordination_id, rpc_type, body=b"", data=b"", padding=0):
    """Returns a message with its length prefix. `body` is a protobuf message or its serialized bytes. `padding` is the
    size of an additional field that clients don't know."""
    envelope = Envelope(header=Header(mode=mode, coordination_id=coordination_id, rpc_type=rpc_type),
                        body=body if isinstance(body, bytes) else body.SerializeToString())
    if data:
        envelope.data = data
    message = envelope.SerializeToString()
    if padding:
        message += b"\x7a" + to_varint(padding) + bytes(padding)
    return to_varint(len(message)) + message


def from_wire(message):
    """Parses a message without its length prefix, and returns its header and its body."""
    envelope = Envelope.FromString(message)
    if not envelope.HasField("header"):
        raise DecodeError("no header")
    return envelope.header, envelope.body
