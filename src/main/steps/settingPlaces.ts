import { type Branch, repeatsAround } from './commandLine/branches'
import { commandWords } from './commandLine/commandWords'
import type { SimpleCommand } from './commandLine/shellCommands'
import { assignmentsOf, namesRead } from './commandLine/variables'

/** Where a line sets each variable, and which of its functions get other arguments as they run. */
export const settingPlaces = (commands: readonly SimpleCommand[]) => {
  const places = new Map<string, { readonly at: number; readonly branch: Branch | undefined }[]>()
  const moved = new Set<string>()
  commands.forEach(({ words, sets, branch, unreadable }, at) => {
    if (unreadable !== undefined) return
    const names = [
      ...(sets ? [sets] : []),
      ...assignmentsOf(words).map(({ name }) => name),
      ...namesRead(words),
    ]
    for (const name of names) {
      const known = places.get(name)
      if (known) known.push({ at, branch })
      else places.set(name, [{ at, branch }])
    }
    if (branch?.of === undefined) return
    const [program, ...args] = commandWords(words)
    const isLooped = repeatsAround(branch).some(({ isLoop, of }) => isLoop && of === branch.of)
    const replaces = program === 'set' && (args.includes('--') || /^[^-+]/.test(args[0] ?? ''))
    if (replaces || (program === 'shift' && isLooped)) moved.add(branch.of)
  })
  return { places, moved }
}
