export const dict = {
  "app.name.desktop": "Corvane",
  "common.close": "Закрыть",
}
