export const dict = {
  "command.category.terminal": "Terminal",
  "command.terminal.new": "New terminal",
  "command.terminal.new.description": "Open another terminal tab",
  "command.terminal.leave": "From the terminal to the prompt",
  "command.terminal.toggle": "Show or hide the terminal",
  "terminal.close": "Close terminal",
  "terminal.connectTicket.csrfError":
    "The server doesn't let this page connect to its terminals. Check its allowed origins.",
  "terminal.connectTicket.statusError": "The server refused the connection to the terminal (status {{status}}).",
  "terminal.connectionLost.abnormalClose": "The connection to the terminal was lost (code {{code}}).",
  "terminal.connectionLost.description": "The terminal couldn't be opened.",
  "terminal.connectionLost.title": "No connection to the terminal",
  "terminal.loading": "Loading the terminal…",
  "terminal.retry": "Try again",
  "terminal.title": "Terminal",
  "terminal.title.numbered": "Terminal {{number}}",
}
