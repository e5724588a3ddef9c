/** Hands a piece of work to a Claude Code session in Anthropic's cloud, by way of a terminal. */
import { inFolder, openInTerminal, quoteArg } from './platform'

export const launchCloudSession = (folder: string, prompt: string): Promise<void> =>
  openInTerminal(cloudLine(folder, prompt))

/** The prompt is a card's text, which anybody may have written. */
export const cloudLine = (folder: string, prompt: string, platform = process.platform): string => {
  // A terminal takes control characters as keys, and Windows ends a command with its line.
  const keys = platform === 'win32' ? /\p{Cc}/gu : /[^\P{Cc}\n]/gu
  const text = prompt.replaceAll(keys, ' ').replace(/^-/, ' -') // Or it would be an option.
  return inFolder(folder, `claude --cloud ${quoteArg(text, platform)}`, platform)
}
