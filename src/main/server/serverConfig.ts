/** Which team server is used. Its key is made to be public: what anyone may do there is the server's to decide. */
import { join } from 'node:path'
import { isText } from '../../shared/basics/shapes'
import { dataDir } from '../files/dataDir'
import { readJson } from '../files/store'

export type ServerConfig = { readonly url: string; readonly key: string }

const NONE: ServerConfig = { url: '', key: '' }

/** Both texts are empty when no server is set up. The file wins over the environment, field by field. */
export const serverConfig = (): ServerConfig => {
  const { TEAM_SERVER_URL: address, TEAM_SERVER_KEY: publishable } = process.env
  const usual = address && publishable ? { url: address, key: publishable } : NONE
  const file = readJson<Readonly<Record<string, unknown>>>(join(dataDir(), 'team-server.json'), {})
  const url = isText(file.url) ? file.url.trim() : usual.url
  const key = isText(file.key) ? file.key.trim() : usual.key
  return key && isWebAddress(url) ? { url, key } : NONE
}

const isWebAddress = (text: string): boolean =>
  URL.canParse(text) && ['http:', 'https:'].includes(new URL(text).protocol)
