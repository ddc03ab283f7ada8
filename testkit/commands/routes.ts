// npm run -s testkit -- routes: every operation of the table, and whether the server answers it.
import { routes } from "../../contract/routes.ts"
import type { Operation } from "../../contract/routes.ts"
import "../setup/home.ts"

const { isBuilt } = await import("../../server/http/handlers.ts")
for (const [operation, { method, path }] of Object.entries(routes))
  console.log(
    `${(isBuilt(operation as Operation) ? "built" : "not built").padEnd(10)}${operation.padEnd(36)}${method} ${path}`,
  )
process.exit()
