// Stand-in until G2
/** The text of a file. */
export const File = (props: Record<string, unknown>) => (
  <pre data-component="file-text">{typeof props.text === "string" ? props.text : ""}</pre>
)
