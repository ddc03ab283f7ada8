import { readFileSync } from "node:fs"
import { expect, test } from "vitest"
import { chooseIconName, ICON_MAPS } from "./file-icon-names.ts"

test.each([
  ["docs\\ReadMe.MD", "Readme"],
  ["Dockerfile.dev", "Document"],
  ["app.dockerfile", "Docker"],
  ["button.test.tsx", "TestJsx"],
  ["types.d.ts", "TypescriptDef"],
  ["constructor", "Document"],
  ["", "Document"],
  ["src/components/", "FolderComponents"],
  ["github/", "FolderGithub"],
  ["proto/", "Folder"],
])("%s is %s", (path, icon) => {
  expect(chooseIconName(path, path.endsWith("/") ? "directory" : "file")).toBe(icon)
})

test("the sprite has every icon that can be chosen, and no other", () => {
  const { fileNames, fileExtensions, folderNames } = ICON_MAPS
  const files = [...fileNames.keys(), ...[...fileExtensions.keys()].map((suffix) => `a.${suffix}`), ""]
  const chosen = [
    ...files.map((name) => chooseIconName(name, "file")),
    ...[...folderNames.keys(), ""].flatMap((name) =>
      [false, true].map((open) => chooseIconName(name, "directory", open)),
    ),
  ]
  const sprite = readFileSync(new URL("file-icons.svg", import.meta.url), "utf8")
  expect(new Set([...sprite.matchAll(/<symbol id="(\w+)"/g)].map(([, id]) => id))).toEqual(new Set(chosen))
})
