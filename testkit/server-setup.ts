import { rmSync } from "node:fs"
import { afterAll } from "vitest"
import { home } from "./home.ts"

afterAll(() => rmSync(home, { recursive: true, force: true })) // test processes are ended without their exit handlers
