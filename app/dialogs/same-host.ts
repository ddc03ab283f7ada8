/** Also of an address that was written without its "https://". */
export const hostOf = (address: string): string | undefined =>
  URL.parse(address.trim().replace(/^(?!\w+:\/\/)/, "https://"))?.hostname

/** A key is for the host that it was entered for, also where a path or a port is corrected. */
export const isSameHost = (one: string, other: string): boolean => hostOf(one) === hostOf(other)
