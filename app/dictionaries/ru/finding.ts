export const dict = {
  "palette.group.commands": "Команды",
  "palette.group.files": "Файлы",
  "palette.search.placeholder.home": "Найти команду или сессию",
  "corvane.sessions.select": "Выбрать «{{title}}»",
  "dialog.fork.empty": "Нет сообщений, от которых можно ответвиться",
  "dialog.directory.root": "Корень",
  "dialog.directory.parent": "Выше",
  "dialog.directory.missing": "Такой папки нет",
  "dialog.directory.readError": "Эту папку не удалось прочитать",
  "dialog.directory.action.selectFolder": "Выбрать папку",
  "dialog.directory.action.selectFile": "Выбрать файл",
  "session.header.searchFiles": "Найти файл",
}
