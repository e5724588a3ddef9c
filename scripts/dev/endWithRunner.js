/**
 * Loaded into the engine before its own code: ends it in good order when its development runner lets go of it or
 * is gone, even killed.
 */
const LONGEST_END_MS = 10_000

process.once('disconnect', () => {
  setTimeout(() => process.exit(1), LONGEST_END_MS).unref()
  if (!process.emit('SIGTERM')) process.exit()
})
// Listening alone mustn't keep the engine running.
process.channel?.unref()
