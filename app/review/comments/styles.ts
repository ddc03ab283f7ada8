import lineCommentStyles from "./first-line-comment.css?raw"

export { lineCommentStyles }

const id = "kestrune-line-comment-styles"

export const installLineCommentStyles = () => {
  if (document.getElementById(id)) return
  document.head.append(Object.assign(document.createElement("style"), { id, textContent: lineCommentStyles }))
}
