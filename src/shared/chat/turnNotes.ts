/** What the app itself says to agents in their turns. */

/** Goes with a message to the lead that asks for several things at once. */
export const LONG_REQUEST_NOTE =
  '[App] This message has several separate things to do. Follow "Long requests": answer its questions in your reply, then one plan_sprint with the work grouped by shared files or area, decisions answered or made a "Decide:" card, and after set between dependent cards.'

/** Goes with a change that the user asks for of a job which a teammate has approved meanwhile. */
export const approvedNote = (title: string, taskId: string | undefined): string =>
  `[App] “${title}” was approved by a teammate before this message came, so it is done. The user still wants the change: have it made${taskId ? ` with message_task (taskId "${taskId}"), or where that can't be,` : ''} with propose_task.`

/** Goes with a message that is said again because its plan or a budget ran out. */
export const RAN_OUT_NOTE =
  '[App] What pays for your work was used up while you were on this. See what is done already, and go on from there.'

/** Goes on with a turn that was cut off. */
export const RESUME_PROMPT = 'You were interrupted by an app restart; continue where you left off.'

/** Goes on with one that waited for the person when the app ended. They may have skipped the questions. */
export const answeredPrompt = (answers: Readonly<Record<string, string>> | undefined): string => {
  const lines = Object.entries(answers ?? {}).map(([question, answer]) => `- ${question} ${answer}`)
  const said = lines.length ? `Their answer:\n${lines.join('\n')}` : 'They skipped that.'
  return `You had asked the user something, and the app restarted before they answered. ${said}\nContinue where you left off.`
}

/** Goes on with a turn that lost its model's service on the way. */
export const UNREACHED_PROMPT = 'The connection was lost for a while; continue where you left off.'

/** Goes on with a turn whose program the system has ended. */
export const KILLED_PROMPT =
  'The system ended your program, most likely for want of memory; continue where you left off.'

/** Resumes a task that was paused so that another could run first. Its agent may have paused several. */
export const pauseResumePrompt = (title: string): string =>
  `The user paused “${title}” to run another task first; that one is finished now. Continue “${title}” where you left off.`

/** Answers a command that is started in the background, in a chat. */
export const ENDED_SOON_HINT =
  'If this still runs a few minutes after your reply, it is ended. `nohup … &` outlives that.'

/** Answers a shell command that reads the app's own data. */
export const APP_DATA_HINT =
  "That's the app's own data. Use the tools instead: board_list (filters, or id / taskId for one card in full), list_tasks (status, agent, each task's card and column), notes_search and notes_read. They're cheaper, and they show what the app shows."
