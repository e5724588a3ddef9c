import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { homeFolder } from '../../../shell/folders'

/** The computers that the person's ssh configuration names, in its order. Patterns for several are left out. */
export const sshHosts = (): readonly string[] => {
  const lines = sshConfig().matchAll(/^[ \t]*host[ \t]+(.+)$/gim)
  const names = [...lines].flatMap(([, names = '']) => names.split(/\s+/))
  return [...new Set(names.filter(name => name && !/[*?!]/.test(name)))]
}

const sshConfig = (): string => {
  try {
    return readFileSync(join(homeFolder(), '.ssh', 'config'), 'utf8')
  } catch {
    return '' // Most people have none.
  }
}
