# The catalog methods of Perl's DBI.
use strict;
use warnings;
use DBI;
use Test::More;

my $connection = DBI->connect('dbi:ODBC:Drill Sample', '', '', {RaiseError => 1, PrintError => 0});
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
is(@{$connection->type_info_all}, 1 + 34, 'types, behind the names of their columns');
done_testing();
