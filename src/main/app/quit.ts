/** How the app ends. The window needs this before the engine's code is loaded, so what ends the work comes when asked. */

let quitting = false

/** Whether the app is on its way out: what breaks off now is no failure. */
export const isQuitting = (): boolean => quitting

let loading: Promise<() => Promise<void>> | undefined

/** Reads what ends the work, once. A later build may have taken this one's files away by the time the app ends. */
export const prepareQuit = (): Promise<() => Promise<void>> =>
  (loading ??= import('./endWork').then(({ endWork }) => endWork))

/** Ends the app with an exit code; 75 asks a development runner to start it again. */
export const quit = async (exitCode = 0): Promise<void> => {
  if (quitting) return
  quitting = true
  try {
    const endWork = await prepareQuit()
    await endWork()
  } catch (error) {
    // The window is gone, and nothing else would end the app.
    console.error("Couldn't end everything", error)
  }
  process.exit(exitCode)
}
