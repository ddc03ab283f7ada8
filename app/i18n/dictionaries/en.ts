import { DESKTOP_NATIVE_ENGLISH } from "../../../contract/native-texts.ts"

/** The application's English texts. They say which keys there are; ru.ts has the same. */
export const dict = {
  ...DESKTOP_NATIVE_ENGLISH,

  "app.name.desktop": "Corvane",
  "common.close": "Close",
}
