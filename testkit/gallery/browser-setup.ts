// Before every test in a real browser: the style layers in their order, and the fonts that widths depend on.
import "../../app/styles.css"
import "../../app/fonts.ts"
