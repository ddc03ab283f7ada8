// Whether a prompt speaks to the project's other sessions. The page and the server must read it alike.

export type BranchIntent = "dispatch" | "status"

const statusCommand = /^\/(?:ветки|branches)\s+(?:статус|status)(?=$|\s)/iu
const dispatchCommand = /^\/(?:ветки|branches)(?=$|\s)/iu
const namesSessions =
  /(?:^|[^\p{L}\p{N}_])(?:вет(?:к(?:а|у|е|и|ой|ам|ами|ах)|ок)|диалог(?:а|у|е|и|ом|ов|ам|ами|ах)?|сесси(?:я|ю|е|и|й|ям|ями|ях)|чат(?:а|у|е|ы|ом|ов|ам|ами|ах)?|branches?|sessions?|chats?)(?=$|[^\p{L}\p{N}_])/iu
const requestVerb =
  /^(?:пожалуйста[ ,]+)?(?:напиши(?:те)?|скажи(?:те)?|передай(?:те)?|раздай(?:те)?|распредели(?:те)?|разошли(?:те)?|отправь(?:те)?|поручи(?:те)?|попроси(?:те)?|поставь(?:те)?|синхронизируй(?:те)?|делегируй(?:те)?|обратись|сообщи(?:те)?|send|tell|assign|dispatch|delegate|ask)(?=$|[\s,:])/iu
const address =
  /^(?:пожалуйста[ ,]+)?(?:(?:всем|каждой|каждому|обеим|другой|другому)\s+)?(?:веткам|ветке|диалогам|диалогу|сессиям|сессии|чатам|чату)\s+/iu
const assignmentList =
  /^(?:задачи|задания|поручения)\s+для\s+[^:]+:\s*(?:распредели(?:те)?|раздай(?:те)?|делегируй(?:те)?)(?=$|\s)/iu
const letsThemStart =
  /^(?:пожалуйста[ ,]+)?пусть\s+(?:(?:все|обе)\s+)?(?:ветки|диалоги|сессии|чаты)(?=$|\s)[^:;]*(?:начнут|приступят|возьмут|выполнят|проверят|сделают)(?=$|[\s,.])/iu
const statusQuestion =
  /^(?:пожалуйста[ ,]+)?(?:что (?:сделали|делают)|как (?:дела|продвигается работа)|(?:(?:проверь|собери|покажи|узнай|какой)\s+)?(?:статус|итоги|результаты|сводку)|check|show|report|status)(?=$|[\s,:])/iu

export const corvaneBranchIntent = (prompt: string): BranchIntent | undefined => {
  const text = prompt.trim()
  if (statusCommand.test(text)) return "status"
  if (dispatchCommand.test(text)) return "dispatch"
  const firstLine = text.split(/\r?\n/, 1)[0]!
  const header = firstLine.split(":", 1)[0]!
  if (!namesSessions.test(header)) return undefined
  if (requestVerb.test(text.replace(address, "")) || letsThemStart.test(header) || assignmentList.test(firstLine))
    return "dispatch"
  return statusQuestion.test(text) ? "status" : undefined
}
