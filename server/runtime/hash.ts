import { hash } from "node:crypto"

/** A short text that stands for a long one. Its results are stored: it may never change. */
export const fastHash = (text: string): string => hash("sha1", text)
