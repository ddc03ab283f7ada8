// Files before and after a change, and the patch that makes it. The ends of lines and the marks are part of them.
export interface Change {
  readonly name: string
  readonly before: string
  readonly after: string
  /** What "apply_patch" leaves, which always ends a file with a line break. */
  readonly patched?: string
  /** Of the file "file". */
  readonly patch: string
  /** Replaced in `before`, it gives `after`; written as a model does, with plain line breaks. */
  readonly edit: { readonly oldString: string; readonly newString: string; readonly replaceAll?: boolean }
  readonly mode?: number
  /** The file is a link to another one. */
  readonly isLink?: boolean
}

const patch = (...lines: string[]) =>
  ["*** Begin Patch", "*** Update File: file", "@@", ...lines, "*** End Patch"].join("\n")

export const changes: ReadonlyArray<Change> = [
  {
    name: "byte-order mark",
    before: "\uFEFFone\ntwo\nthree\n",
    after: "\uFEFFone\n2\nthree\n",
    patch: patch(" one", "-two", "+2", " three"),
    edit: { oldString: "two", newString: "2" },
  },
  {
    name: "Windows line ends",
    before: "one\r\ntwo\r\nthree\r\n",
    after: "one\r\n2\r\nand a half\r\nthree\r\n",
    patch: patch(" one", "-two", "+2", "+and a half", " three"),
    edit: { oldString: "one\ntwo\n", newString: "one\n2\nand a half\n" },
  },
  {
    name: "no last line break",
    before: "one\ntwo",
    after: "one\n2",
    patched: "one\n2\n",
    patch: patch(" one", "-two", "+2"),
    edit: { oldString: "two", newString: "2" },
  },
  {
    name: "Cyrillic, and signs that replacing could take for its own",
    before: "Привет, мир\nцена: 5\n",
    after: "Привет, мир\nцена: $& $1 «10» 🙂\n",
    patch: patch(" Привет, мир", "-цена: 5", "+цена: $& $1 «10» 🙂"),
    edit: { oldString: "цена: 5", newString: "цена: $& $1 «10» 🙂" },
  },
  {
    name: "a script that may be run",
    before: "#!/bin/sh\necho one\n",
    after: "#!/bin/sh\necho two\n",
    patch: patch("-echo one", "+echo two"),
    edit: { oldString: "one", newString: "two" },
    mode: 0o775,
  },
  {
    name: "a link",
    before: "one\n",
    after: "two\n",
    patch: patch("-one", "+two"),
    edit: { oldString: "one", newString: "two" },
    isLink: true,
  },
  {
    name: "spaces that the model didn't copy",
    before: "if (a) {\n\tb()  \n}\n",
    after: "if (a) {\n\tb()  \n\tc()\n}\n",
    patch: patch(" if (a) {", "     b()", "+\tc()", " }"),
    edit: { oldString: "\n}\n", newString: "\n\tc()\n}\n" },
  },
]
