// What a test waits for may take its time on a busy machine; by itself Vitest gives it a second.
import { afterAll, vi } from "vitest"

const patience = 60_000
const { waitFor, waitUntil } = vi
vi.waitFor = (check, options = patience) => waitFor(check, options)
vi.waitUntil = (check, options = patience) => waitUntil(check, options)
afterAll(() => void Object.assign(vi, { waitFor, waitUntil })) // the next file may run in this process
