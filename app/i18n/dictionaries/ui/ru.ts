export const dict = {
  "ui.common.close": "Закрыть",
  "ui.common.dismiss": "Скрыть",
  "ui.toast.region": "Уведомления",
}
