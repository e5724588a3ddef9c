/**
 * How OpenCode gets the person's Anthropic key, on which it may run. It hands its whole environment to every command, so
 * a plugin of the app's takes the key out of that as OpenCode starts, and gives it to the provider that runs on it.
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

/** The variables that it is to be started with; none without such a key. */
export const openCodeKeys = (): Environment => {
  const { [KEY]: key, OPENCODE_CONFIG_CONTENT: given = '{}' } = withKeys()
  const settings = parsedJson(given)
  // With settings that can't be added to, the commands would get the key.
  if (!key || !isRecord(settings)) return { [KEY]: undefined }
  const file = join(userDataFolder(), 'opencode-keys.js')
  keepAs(file, PLUGIN)
  const { plugin } = settings
  const plugins = [...(Array.isArray(plugin) ? plugin : []), pathToFileURL(file).href]
  return { [KEY]: key, OPENCODE_CONFIG_CONTENT: JSON.stringify({ ...settings, plugin: plugins }) }
}
