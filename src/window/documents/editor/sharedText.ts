/** What only notes that are written together need: it is fetched with the first of them. */
import type { LiveNote } from './noteCollab'
import type { SharedRichText } from './SharedRichText'

type Parts = { readonly LiveNote: typeof LiveNote; readonly SharedRichText: typeof SharedRichText }

let parts: Parts | undefined

export const loadSharedText = async (): Promise<Parts> => {
  const [{ LiveNote }, { SharedRichText }] = await Promise.all([
    import('./noteCollab'),
    import('./SharedRichText'),
  ])
  parts = { LiveNote, SharedRichText }
  return parts
}

/** At once, so that a text which gets its room while somebody types in it never vanishes. */
export const sharedText = (): Parts | undefined => parts
