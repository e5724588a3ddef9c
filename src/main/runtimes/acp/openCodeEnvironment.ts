/**
 * What OpenCode is started with: settings of the app's, and the person's Anthropic key, on which it may run. It hands its
 * whole environment to every command, so a plugin of the app's takes the key out of that as OpenCode starts, and gives it to
 * the provider that runs on it.
 */
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { parsedJson } from '../../../shared/basics/parsedJson'
import { isRecord } from '../../../shared/basics/shapes'
import { userDataFolder } from '../../../shell/folders'
import { keepAs } from '../../files/replaceFile'
import type { Environment } from '../installFolders'
import { wipe, withKeys } from '../keys'

const KEY = 'ANTHROPIC_API_KEY'

const PLUGIN = `// Keeps the key that OpenCode runs on from its commands. Written by the app.
const apiKey = process.env.${KEY}
delete process.env.${KEY}
;(${wipe.toString()})(['${KEY}'])
export const Keys = async () => ({
  config: async config => {
    if (!apiKey) return
    const { anthropic } = (config.provider ??= {})
    config.provider.anthropic = { ...anthropic, options: { apiKey, ...anthropic?.options } }
  },
})
`

/** The variables that it is to be started with. */
export const openCodeEnvironment = (): Environment => {
  const { [KEY]: key, OPENCODE_CONFIG_CONTENT: given = '{}' } = withKeys()
  const settings = parsedJson(given)
  // With settings that can't be added to, the commands would get the key.
  if (!isRecord(settings)) return { [KEY]: undefined }
  const { agent, plugin } = settings
  const added = { ...settings, agent: { ...(isRecord(agent) && agent), ...NO_TITLES } }
  if (!key) return { [KEY]: undefined, OPENCODE_CONFIG_CONTENT: JSON.stringify(added) }
  const file = join(userDataFolder(), 'opencode-keys.js')
  keepAs(file, PLUGIN)
  const plugins = [...(Array.isArray(plugin) ? plugin : []), pathToFileURL(file).href]
  return { [KEY]: key, OPENCODE_CONFIG_CONTENT: JSON.stringify({ ...added, plugin: plugins }) }
}

/** It has a model name each new session, which nobody sees, and isn't in the costs that it tells. */
const NO_TITLES = { title: { disable: true } }
