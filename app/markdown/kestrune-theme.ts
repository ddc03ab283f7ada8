// Plain data: the answers' worker and the diff widget's workers both take it. Every colour is a variable of the page,
// so that another theme or scheme recolours code without highlighting it again.

const rule = (colour: string | undefined, scopes: string, fontStyle?: string) => ({
  scope: scopes.split(/,\s*/),
  settings: { ...(colour && { foreground: `var(--${colour})` }), ...(fontStyle && { fontStyle }) },
})

export const KestruneTheme = {
  name: "Kestrune",
  bg: "var(--color-background-stronger)",
  fg: "var(--text-base)",
  colors: {
    "editor.background": "var(--color-background-stronger)",
    "editor.foreground": "var(--text-base)",
    "gitDecoration.addedResourceForeground": "var(--syntax-diff-add)",
    "gitDecoration.deletedResourceForeground": "var(--syntax-diff-delete)",
    "gitDecoration.modifiedResourceForeground": "var(--syntax-diff-unknown)",
  },
  // where a selector stands twice, the later rule wins
  tokenColors: [
    rule("code-comment", "comment, punctuation.definition.comment, string.comment"),
    rule("code-keyword", "keyword, storage, storage.type, carriage-return"),
    rule(
      "code-operator",
      `keyword.operator, storage.type.function.arrow, punctuation.separator.key-value.css,
       punctuation.separator.key-value.mapping.yaml, entity.name.tag.yaml`,
    ),
    rule("code-string", "string, punctuation.definition.string, entity.name.tag, string punctuation.section.embedded"),
    rule(
      "code-primitive",
      `entity.name.function, support.type.primitive, meta.object.member, support, support.constant,
       meta.function-call.generic.python, storage.modifier.package, storage.modifier.import`,
    ),
    rule("code-type", "entity.name, meta.definition.variable, support.class.component"),
    rule("code-constant", "constant, variable.other.constant, variable.language, entity, string variable"),
    rule("code-variable", "variable, variable.other, support.variable, string source"),
    rule("code-property", "entity.other.attribute-name, meta.property-name, support.type.property-name.json"),
    rule("syntax-object", "support.type.object.module, variable.other.object, support.type.property-name.css"),
    rule(
      "code-punctuation",
      `variable.parameter.function, meta.block, meta.tag.attributes, meta.embedded.expression, meta.template.expression,
       meta.jsx.children, meta.object, entity.name.constant, punctuation.definition.list.begin.markdown`,
    ),
    rule(
      "code-regexp",
      `source.regexp, string.regexp, string.regexp.character-class, string.regexp constant.character.escape,
       string.regexp source.ruby.embedded, string.regexp string.regexp.arbitrary-repitition`,
    ),
    rule(
      "syntax-critical",
      `invalid.broken, invalid.deprecated, invalid.illegal, invalid.unimplemented, message.error, token.error-token`,
    ),
    rule("syntax-diff-add", "markup.inserted, meta.diff.header.to-file, punctuation.definition.inserted"),
    rule("syntax-diff-delete", "markup.deleted, meta.diff.header.from-file, punctuation.definition.deleted"),
    rule("syntax-info", "markup.quote, meta.module-reference, token.info-token, token.debug-token"),
    rule("syntax-info", "markup.heading, markup.heading entity.name", "bold"),
    rule("syntax-warning", "token.warn-token"),
    rule("syntax-unknown", "meta.diff.header, meta.output, meta.export.default, brackethighlighter"),
    rule("syntax-unknown", "meta.diff.range, meta.separator", "bold"),
    rule("syntax-unknown", "constant.other.reference.link, string.other.link", "underline"),
    rule("text-base", "markup.raw, markup.changed, punctuation.definition.changed, markup.ignored, markup.untracked"),
    rule("text-strong", "markup.bold", "bold"),
    rule(undefined, "markup.italic", "italic"),
  ],
  semanticTokenColors: {
    comment: "var(--code-comment)",
    string: "var(--code-string)",
    number: "var(--code-constant)",
    regexp: "var(--code-regexp)",
    keyword: "var(--code-keyword)",
    variable: "var(--code-variable)",
    parameter: "var(--code-variable)",
    property: "var(--code-property)",
    function: "var(--code-primitive)",
    method: "var(--code-primitive)",
    enumMember: "var(--code-primitive)",
    type: "var(--code-type)",
    class: "var(--code-type)",
    namespace: "var(--code-type)",
    "variable.constant": "var(--code-constant)",
    "variable.defaultLibrary": "var(--syntax-unknown)",
  },
}
