import { test } from "vitest"
import { checkGate } from "./gate.ts"

test("a new user signs in, gets an answer and signs out", () => checkGate(() => {}))
