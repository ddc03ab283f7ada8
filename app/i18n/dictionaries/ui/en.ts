export const dict = {
  "ui.common.close": "Close",
  "ui.common.dismiss": "Dismiss",
  "ui.toast.region": "Notifications",
}
