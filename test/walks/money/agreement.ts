/** Whoever looks at two screens reads the same in both. */
import type { OfficeState } from '../../../src/window/app/state/officeState'
import { findTask } from '../../../src/shared/tasks/taskStates'
import type { Vow } from '../core/walk'
import { inWindow, LISTS, OF_AGENTS, OF_COUNTS, WORDS } from './screens'
import type { Shop } from './shop'

/**
 * Builds a promise whose look runs only while the shop is open. A closed one yields an empty list,
 * which counts as unbroken, so a look may take for granted that there is a window to read.
 */
const vow = (says: string, look: (office: OfficeState, shop: Shop) => readonly string[]): Vow<Shop> => ({
  says,
  broken: shop => (shop.isOpen ? look(inWindow(shop), shop) : []),
})

export const AGREEMENT: readonly Vow<Shop>[] = [
  vow('A card needs the person on all screens or on none.', (office, shop) => {
    // Each list is read once per check and kept as a set of ids, so that the loop over the cards
    // only asks for membership.
    const lists = Object.entries(LISTS).map(([at, list]) => ({ at, ids: new Set(list(office, shop)) }))
    return office.board.flatMap(({ id, title }) => {
      const [listing, others] = split(lists, ({ ids }) => ids.has(id))
      // Both halves must have a screen in them: a card on all lists or on none gives nothing.
      return listing.length && others.length
        ? `“${title}” needs them on ${named(listing)}, and not on ${named(others)}.`
        : []
    })
  }),
  vow('What a screen says of a card fits whether it needs the person.', office => {
    // The board's list is the yardstick here; whether the other lists match it is the first
    // promise's matter.
    const needing = new Set(LISTS['the board'](office))
    return office.board.flatMap(card => {
      // It waits for the person's go. The lists have one line for all drafts.
      if (findTask(office.tasks, card.taskId)?.status === 'proposed') return []
      const needs = needing.has(card.id)
      const wrong = Object.entries(WORDS).flatMap(([at, word]) => {
        const said = word(card, office)
        // Only the flat opposite counts: “quiet” for a card in need, “needs you” for one that
        // isn't. Any other word passes either way.
        return said === (needs ? 'quiet' : 'needs you') ? { at } : []
      })
      if (!wrong.length) return []
      return `“${card.title}” needs ${needs ? 'them' : 'nobody'}, and ${named(wrong)} say otherwise.`
    })
  }),
  vow('An agent needs the person, works or is free on all screens alike.', office =>
    office.agents.flatMap(agent => {
      // Here a true isSaid marks a contradiction, and its text goes into the message after the
      // agent's name.
      const wrong = OF_AGENTS.flatMap(({ what, isSaid }) => (isSaid(agent, office) ? what : []))
      return wrong.length ? `${agent.name} ${wrong.join(', and ')}.` : []
    }),
  ),
  vow('Home, the sidebar and the Focused view count the same.', office =>
    OF_COUNTS.flatMap(({ what, isSaid }) => (isSaid(office) ? `${what}.` : [])),
  ),
]

type At = { readonly at: string }

const named = (screens: readonly At[]): string => screens.map(({ at }) => at).join(', ')

const split = <Item>(items: readonly Item[], is: (item: Item) => boolean): readonly [Item[], Item[]] => [
  items.filter(is),
  items.filter(item => !is(item)),
]
