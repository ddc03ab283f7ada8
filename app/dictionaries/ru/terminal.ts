export const dict = {
  "command.category.terminal": "Терминал",
  "command.terminal.new": "Новый терминал",
  "command.terminal.new.description": "Открыть ещё одну вкладку терминала",
  "command.terminal.leave": "Из терминала к сообщению",
  "command.terminal.toggle": "Показать или скрыть терминал",
  "terminal.close": "Закрыть терминал",
  "terminal.connectTicket.csrfError":
    "Сервер не разрешает этой странице подключаться к терминалам. Проверь список разрешённых источников.",
  "terminal.connectTicket.statusError": "Сервер отказал в подключении к терминалу (код {{status}}).",
  "terminal.connectionLost.abnormalClose": "Связь с терминалом оборвалась (код {{code}}).",
  "terminal.connectionLost.description": "Не удалось открыть терминал.",
  "terminal.connectionLost.title": "Нет связи с терминалом",
  "terminal.loading": "Загружаем терминал…",
  "terminal.retry": "Повторить",
  "terminal.title": "Терминал",
  "terminal.title.numbered": "Терминал {{number}}",
}
