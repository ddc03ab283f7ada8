export const dict = {
  "palette.group.commands": "Commands",
  "palette.group.files": "Files",
  "palette.search.placeholder.home": "Find a command or a session",
  "corvane.sessions.select": "Select “{{title}}”",
  "dialog.fork.empty": "No messages to fork from",
  "dialog.directory.root": "Root",
  "dialog.directory.parent": "Up",
  "dialog.directory.missing": "This folder doesn't exist",
  "dialog.directory.readError": "This folder can't be read",
  "dialog.directory.action.selectFolder": "Choose folder",
  "dialog.directory.action.selectFile": "Choose file",
  "session.header.searchFiles": "Find a file",
}
