/** The commands of the team chat's message box. What they did is told to the team by a message that links it. */
import type { OfficeAction } from '../../../shared/channels/actions'
import { newId } from '../../../shared/basics/newId'
import { plural } from '../../../shared/basics/words'
import { chatLink } from '../../../shared/server/chatLinks'
import { readDriveCommand } from '../../../shared/server/driveCommand'
import type { TeamMember } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { errorText } from '../../ui/format'
import type { Picked } from './chatDrafts'

export type CommandPlace = {
  readonly projectId: string
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /** Without the person. */
  readonly teammates: readonly TeamMember[]
}

/** The message that tells of it, or why nothing was done. */
type CommandResult = { readonly message: string } | { readonly problem: string }

/** Carries out a message that begins with a command. Nothing when it doesn't, and is to be sent as it is. */
export const runChatCommand = async (
  text: string,
  place: CommandPlace,
  picked: readonly Picked[],
): Promise<CommandResult | undefined> => {
  const [, command, rest = ''] = /^\/(\w+)(?!\S)(.*)$/s.exec(text) ?? []
  const said = rest.trim()
  switch (command) {
    case 'card':
      return makeCard(said, place)
    case 'note':
      return makeNote(said, place)
    case 'pr':
      return linkPr(said, place)
    case 'drive':
      return lend(said, place, picked)
    default:
      return undefined
  }
}

const makeCard = (said: string, { act }: CommandPlace): CommandResult => {
  const [title = ''] = said.split('\n')
  if (!title) return { problem: 'Give the card a title: /card Something to do' }
  const id = newId()
  act({ type: 'card_save', card: { id, title: title.trim(), column: 'todo' } })
  return { message: `New card: ${chatLink(`#${title.trim()}`, `ref:card:${id}`)}` }
}

const makeNote = (said: string, { act }: CommandPlace): CommandResult => {
  const [title = '', ...body] = said.split('\n')
  if (!title) return { problem: 'Give the note a title: /note Something to do' }
  const id = newId()
  act({ type: 'note_save', note: { id, title: title.trim(), body: body.join('\n') }, isNew: true })
  return { message: `New note: ${chatLink(`#${title.trim()}`, `ref:note:${id}`)}` }
}

const linkPr = async (said: string, { projectId }: CommandPlace): Promise<CommandResult> => {
  const pr = await api.currentPr(projectId).catch(() => null)
  if (!pr) return { problem: 'This branch has no pull request yet. Open one from the Changes pane.' }
  return { message: `${chatLink(`#${pr.number} ${pr.title}`, `ref:pr:${pr.url}`)} ${said}`.trim() }
}

const lend = async (
  said: string,
  { projectId, office, teammates }: CommandPlace,
  picked: readonly Picked[],
): Promise<CommandResult> => {
  const wish = readDriveCommand(
    said,
    teammates,
    picked.flatMap(({ userId }) => userId ?? []),
  )
  if (!wish) return { problem: 'Who should drive? /drive @Name 30' }
  const { driver, minutes } = wish
  const lead = office.agents.find(({ orchestrator }) => orchestrator)
  if (!lead) return { problem: 'This project has no lead to lend.' }
  try {
    await api.driveGrant(projectId, driver.userId, lead.id, minutes)
  } catch (error) {
    return { problem: errorText(error) }
  }
  const name = chatLink(`@${driver.name}`, `mention:user:${driver.userId}`)
  return { message: `${name} can drive my ${lead.name} for ${plural(minutes, 'minute')} (Chat → Co-drive).` }
}
