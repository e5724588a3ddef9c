/**
 * Ends a command with one sentence for the person.
 *
 * @param {string} sentence
 * @returns {never}
 */
export const stop = sentence => {
  console.error(sentence)
  process.exit(1)
}
