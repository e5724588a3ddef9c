/**
 * Where the team server's library keeps the sign-in, encrypted as a whole. Its calls may overlap, but each works on
 * what the one before it left.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, isText, own } from '../../shared/basics/shapes'
import { takingTurns } from '../../shared/basics/takingTurns'
import { decrypt, encrypt } from '../../shell/secrets'
import { dataDir } from '../files/dataDir'
import { readRegular } from '../files/readFile'
import { writeText } from '../files/store'

type Items = Readonly<Record<string, unknown>>

const ONLY_OWNER = 0o600

const file = (): string => join(dataDir(), 'team-session.bin')

const inTurn = takingTurns()

export const sessionStore = {
  getItem: (key: string): Promise<string | null> =>
    inTurn(async () => {
      const text = own(await read(), key)
      return isText(text) ? text : null
    }),

  setItem: (key: string, text: string): Promise<void> =>
    inTurn(async () => write({ ...(await read()), [key]: text })),

  removeItem: (key: string): Promise<void> =>
    inTurn(async () => {
      const items = await read()
      if (!items || !Object.hasOwn(items, key)) return
      const { [key]: _removed, ...others } = items
      await write(others)
    }),
}

/** Forgets every sign-in. It needs no keychain. */
export const emptySessionStore = (): Promise<void> => inTurn(async () => rmSync(file(), { force: true }))

/** A missing file doesn't ask the keychain. One that it can't open any more counts as missing. */
const read = async (): Promise<Items | undefined> => {
  let bytes: Buffer
  try {
    bytes = readRegular(file())
  } catch {
    return undefined // Nobody has signed in yet.
  }
  try {
    const items: unknown = JSON.parse((await decrypt(bytes)) ?? '')
    return isRecord(items) ? items : undefined
  } catch {
    return undefined // From another computer, or damaged: the next sign-in replaces it.
  }
}

const write = async (items: Items): Promise<void> =>
  writeText(file(), await encrypt(JSON.stringify(items), 'the sign-in'), ONLY_OWNER)
