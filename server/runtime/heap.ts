import { setFlagsFromString } from "node:v8"

/**
 * Each request to a model leaves a copy of the conversation behind. Left alone, the heap grows to hundreds of megabytes
 * around a few dozen that live, and starting a command takes the longer the larger the process is. For a server whose
 * modules have loaded.
 */
export const keepHeapSmall = (): void => {
  setFlagsFromString("--semi-space-growth-factor=1")
  setFlagsFromString("--heap-growing-percent=30")
}
