// npm run -s testkit -- sql FILE "select …": prints the rows as JSON lines.
import { DatabaseSync } from "node:sqlite"

const [file, statement] = process.argv.slice(2)
if (!file || !statement) {
  console.error('npm run -s testkit -- sql FILE "select …"')
  process.exit(2)
}
for (const row of new DatabaseSync(file, { readOnly: true }).prepare(statement).iterate())
  console.log(JSON.stringify(row))
