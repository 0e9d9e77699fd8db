// Opens the database that the first argument names, and is killed before it records the migration with that number.
import { EmployeeDatabase } from '../connection.ts';
import { openEmployeeDatabase } from '../database.ts';

const [, , file = '', version] = process.argv;
const { prepare } = EmployeeDatabase.prototype;

EmployeeDatabase.prototype.prepare = function (sql) {
  const statement = prepare.call(this, sql);
  return {
    run(...values) {
      if (sql.startsWith('INSERT INTO digital_employee_schema_migrations') && values[0] === Number(version)) {
        process.kill(process.pid, 'SIGKILL');
        // The signal may take a moment.
        for (;;);
      }
      return statement.run(...values);
    },
    get: (...values) => statement.get(...values),
    all: (...values) => statement.all(...values),
  };
};

openEmployeeDatabase(file);
