// Where programs keep the user's keys. Shells' histories and start files often contain some, too, and whoever can replace a
// start file runs programs. A stranger's project may lead there by a link or a setting.
import { dirname, join, relative, sep } from "node:path"
import { home } from "../directories.ts"
import { lookUp } from "../git/look-up.ts"
import { Global } from "../global.ts"
import { contains, overlaps, realTarget } from "../system/path.ts"
import { documentNames } from "./settings.ts"

const keyPlaces = `
  .ssh .gnupg .aws .azure .kube/config .docker/config.json .config/gcloud .config/gh .password-store
  .netrc .git-credentials .npmrc .pypirc .pgpass .my.cnf .cargo/credentials .cargo/credentials.toml .gem/credentials
  .m2/settings.xml .composer/auth.json .config/composer/auth.json .vault-token .terraform.d/credentials.tfrc.json
  .config/rclone .config/sops .config/hub .config/glab-cli .gitconfig .config/git/config .config/git/credentials
  .bash_history .zsh_history .python_history .local/share/fish/fish_history
  .profile .bashrc .bash_profile .bash_login .zshrc .zshenv .zprofile .config/fish`
  .trim()
  .split(/\s+/)

/** Judges by the text of a path alone: any ".npmrc" counts, and the path may lead to another computer. */
export const isNamedLikeKeys = (path: string): boolean =>
  dirname(path) === Global.directories.data ||
  keyPlaces.some((place) => `${path.replaceAll("\\", "/")}/`.includes(`/${place}/`))

/** Many people have a link to "/dev/null" in place of a shell's history. */
const isDevice = (path: string) => lookUp(path)?.isCharacterDevice() ?? false

/** Returns whether a real path leads to the user's own keys or Corvane's settings, or to a folder around some. */
export const judgeOwnKeys = () => {
  const { data, config } = Global.directories
  const places = [...keyPlaces.map((place) => join(home(), place)), ...documentNames.map((name) => join(config, name))]
  const own = places.map((place) => realTarget(place))
  return (path: string): boolean =>
    dirname(path) === data || contains(path, data) || own.some((place) => overlaps(path, place) && !isDevice(place))
}

const programData: Partial<Record<NodeJS.Platform, string>> = { darwin: "Library", win32: "AppData" }
/**
 * The hidden folder or file in the user's home that contains a real path, such as ".config". There can be keys in it, too: no
 * list of their places is complete.
 */
export const hiddenPartOfHome = (path: string): string | undefined => {
  const [part = ""] = relative(home(), path).split(sep)
  return /^\.(?!\.$)/.test(part) || part === programData[process.platform] ? part : undefined
}
