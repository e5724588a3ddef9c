/**
 * What holds in all projects on this computer: what the person told their agents about themselves, and the facts that
 * the company's projects share. Both are the app's own files, so neither travels with a project.
 */
import { join } from 'node:path'
import type { Profile } from '../../shared/agents/profile'
import { isText, listOf } from '../../shared/basics/shapes'
import { readJson, readText, reasonOf, writeText } from './store'

let folder: string | undefined

/** Says where the two files lie. Until then there are none, and nothing is saved. */
export const setContextStore = (userData: string): void => {
  folder = userData
}

export const readProfile = (): Profile => {
  if (!folder) return {}
  const { role, expertise, preferences, facts, updatedAt } = readJson<SavedProfile>(profileFile(folder), {})
  return {
    ...(isText(role) && { role }),
    expertise: textsOf(expertise),
    preferences: textsOf(preferences),
    facts: textsOf(facts),
    ...(typeof updatedAt === 'number' && { updatedAt }),
  }
}

/** Fails when the profile can't be saved. */
export const writeProfile = (profile: Profile): void => {
  if (!folder) return
  try {
    writeText(profileFile(folder), JSON.stringify({ ...profile, updatedAt: Date.now() }, null, 2))
  } catch (error) {
    throw new Error(`What you wrote about yourself couldn't be saved (${reasonOf(error)}).`, { cause: error })
  }
}

export const readWorkspaceFacts = (): string => (folder && readText(factsFile(folder))) ?? ''

/** Fails when the facts can't be saved. */
export const writeWorkspaceFacts = (text: string): void => {
  if (folder) writeText(factsFile(folder), `${text.trim()}\n`)
}

/** People edit this file by hand, too. */
type SavedProfile = { readonly [Field in keyof Profile]?: unknown }

const profileFile = (userData: string): string => join(userData, 'profile.json')
const factsFile = (userData: string): string => join(userData, 'workspace-facts.md')

const textsOf = (saved: unknown): readonly string[] => listOf(saved).filter(isText)
