export default {
  "ui.common.close": "Закрыть",
  "ui.common.dismiss": "Скрыть",
  "ui.toast.region": "Уведомления",
}
