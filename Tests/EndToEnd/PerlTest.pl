# Tests the driver through Perl's DBI, which prepares every statement. The argument, Embedded or RealServer, selects
# the tests.
use strict;
use warnings;
BEGIN { eval { require DBD::ODBC } or print("Perl's DBD::ODBC is not installed.\n"), exit 77 }
use DBI;
use Test::More;

sub connect_to { DBI->connect("dbi:ODBC:DSN=Drill Sample;$_[0]", '', '', {RaiseError => 1, PrintError => 0}) }

sub test_embedded {
  my $connection = connect_to('');
  my @table = (undef, 'cp', 'employee.json');
  my $count = sub { scalar @{$_[0]->fetchall_arrayref} };

  is_deeply([$connection->tables(undef, 'cp')], ['`DRILL`.`cp`.`employee.json`'], 'tables');
  is($count->($connection->table_info('%', '', '')), 1, 'catalogs');
  is($count->($connection->table_info('', '%', '')), 3, 'schemas');
  is($count->($connection->table_info('', '', '', '%')), 4, 'table types');
  is($count->($connection->column_info(@table, '%')), 11, 'columns');
  is($count->($connection->primary_key_info(@table)), 0, 'primary keys');
  is($count->($connection->foreign_key_info(@table, undef, undef, undef)), 0, 'foreign keys');
  is($count->($connection->statistics_info(@table, 1, 1)), 0, 'statistics');
  is(@{$connection->type_info_all}, 1 + 34, 'a header and 34 types');
  is($connection->quote("2021' OR 1=1", DBI::SQL_TYPE_DATE), "'2021'' OR 1=1'", 'a quoted date');
}

sub test_real_server {
  my ($host, $port) = split /:/, $ENV{DRILL_SERVER};
  my $connection = connect_to("Host=$host;Port=$port;AdvancedProperties={HandshakeTimeout=60};$ENV{DRILL_LOGIN}");
  my $query = 'SELECT full_name, {fn LENGTH(full_name)} AS letters FROM cp.`employee.json` WHERE employee_id = 1';

  is_deeply($connection->selectrow_hashref($query), {full_name => 'Sheri Nowmer', letters => 12}, 'a row');
  $connection->do("CREATE VIEW dfs.tmp.perl_view AS $query");
  is_deeply([$connection->tables(undef, 'dfs.tmp', 'perl%')], ['`DRILL`.`dfs.tmp`.`perl_view`'], 'tables');
  is_deeply([map { $_->[3] } @{$connection->column_info(undef, 'dfs.tmp', 'perl_view', '%')->fetchall_arrayref}],
    ['full_name', 'letters'], 'columns');
  $connection->do('DROP VIEW dfs.tmp.perl_view');
  ok(!eval { $connection->prepare('SELECT * FROM nonsense')->execute } && $@ =~ /not found/, 'an error');
}

$ARGV[0] eq 'RealServer' ? test_real_server() : test_embedded();
done_testing();
