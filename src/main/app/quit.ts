/** How the app ends. The window needs this before the engine's code is loaded, so what ends the work comes when asked. */

let quitting = false

/** Whether the app is on its way out: what breaks off now is no failure. */
export const isQuitting = (): boolean => quitting

/** Ends the app with an exit code; 75 asks a development runner to start it again. */
export const quit = async (exitCode = 0): Promise<void> => {
  if (quitting) return
  quitting = true
  const { endWork } = await import('./endWork')
  await endWork()
  process.exit(exitCode)
}
