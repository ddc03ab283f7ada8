export const hostOf = (address: string): string | undefined => URL.parse(address.trim())?.hostname

/** A key is for the host that it was entered for, also where a path or a port is corrected. */
export const isSameHost = (one: string, other: string): boolean => hostOf(one) === hostOf(other)
