import { setFlagsFromString } from "node:v8"
import { afterFirstRequest } from "./system/request-left.ts"

/**
 * Each request to a model leaves a copy of the conversation behind. Left alone, the heap grows to hundreds of megabytes
 * around a few dozen that live, and starting a command takes the longer the larger the process is. So it begins with the
 * first request: with other flags than Node was built with, what that still loads of Node would have to be compiled.
 */
export const keepHeapSmall = (): void =>
  afterFirstRequest(() => {
    setFlagsFromString("--semi-space-growth-factor=1")
    setFlagsFromString("--heap-growing-percent=30")
  })
