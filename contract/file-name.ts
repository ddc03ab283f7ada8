// The parts of a path as people read them, with either separator.

const segmentsOf = (path: string) => path.replace(/[\\/]+$/, "").split(/[\\/]/)

export const getFilename = (path: string | undefined): string => (path ? segmentsOf(path).at(-1)! : "")

/** With "/" at its end; a bare name gives "/". */
export const getDirectory = (path: string | undefined): string =>
  path ? `${segmentsOf(path).slice(0, -1).join("/")}/` : ""

/** A long name loses its middle, so that its extension stays. */
export const getFilenameTruncated = (path: string | undefined, maxLength = 20): string => {
  const name = getFilename(path)
  if (name.length <= maxLength) return name
  const dot = name.lastIndexOf(".")
  const extension = dot > 0 ? name.slice(dot) : ""
  const room = maxLength - extension.length - 1
  return room > 0 ? `${name.slice(0, room)}…${extension}` : `${name.slice(0, maxLength - 1)}…`
}
