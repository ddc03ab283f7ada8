// The page's own fonts: no request leaves the machine.
import "@fontsource/google-sans/400.css"
import "@fontsource/google-sans/400-italic.css"
import "@fontsource/google-sans/500.css"
import "@fontsource/google-sans/600.css"
import "@fontsource-variable/jetbrains-mono/wght.css"
import "@fontsource-variable/vazirmatn/wght.css"
import "./fonts.css"
