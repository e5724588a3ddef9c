/** The names of the people that the signed-in person may see. */
import { db } from './client'

type Profile = { readonly id: string; readonly display_name: string | null }

let names: ReadonlyMap<string, string> = new Map()

/** Reads all of them again. Where that fails, the old ones stay. */
export const loadNames = async (): Promise<void> => {
  const { data } = await (await db()).from('profiles').select('id, display_name')
  const profiles: readonly Profile[] | null = data
  if (!profiles) return
  names = new Map(profiles.map(({ id, display_name: name }) => [id, name ?? '']))
}

/** Somebody may have no name. */
export const nameOf = (userId: string, otherwise = 'Teammate'): string => names.get(userId) || otherwise

/** Reads the names again when somebody's isn't known yet. */
export const knowNames = async (userIds: readonly (string | null)[]): Promise<void> => {
  if (userIds.some(id => id && !names.has(id))) await loadNames()
}

export const forgetNames = (): void => {
  names = new Map()
}
