/** The tools for documents: what agents make for a person to read. Those that other projects share are read only. */
import { z } from 'zod'
import { SYSTEM } from '../../../shared/app/systemWords'
import type { Note, SharedDoc } from '../../../shared/documents/notes'
import { listing, refusal } from '../../tools/toolReply'
import { lastEdit } from '../../tools/workspaceQueries'
import type { Office } from '../office'
import { maybeText, texts } from './inputs'
import { JOINED, noteSeen, renamed, titleBy, withOthers } from './notesSeen'
import { defineTool } from './tool'

/**
 * Left out, the value stays undefined rather than becoming "project". doc_create then passes an
 * undefined visibility on to saveNote, and doc_update sends no visibility at all, so "not said"
 * can be told apart from "keep it here".
 */
const share = z
  .enum(['project', 'workspace'])
  .optional()
  .describe(
    `"workspace" lets every project on this ${SYSTEM.computer} read it; "project" keeps it here. Leave it out for the project's default.`,
  )

const docCreate = defineTool({
  name: 'doc_create',
  description:
    'Create a document for the user: a report, proposal, plan or summary, in Markdown. When they asked for it in chat, it opens beside the chat as you write.',
  input: {
    title: z.string(),
    body: z.string().describe('Markdown'),
    share,
    cardIds: texts.optional().describe('The cards (or task ids) it belongs to'),
  },
  run: ({ office, agent }, { title, body, share, cardIds }) => {
    // Asked before saveNote, so a refused call leaves no document behind and the agent can simply
    // call again without share.
    if (isKeptPrivate(office, share)) return refusal(KEPT_PRIVATE)
    const agentId = agent.info.id
    const cardId = office.turnWork(agent)?.card.id
    // A list of cards from the agent wins over the card of this turn, even an empty list, which is
    // truthy here. The source still follows the turn: with cardIds naming B during work on card A,
    // the document is linked to B but its source is A.
    const doc = office.saveNote(
      {
        title,
        body,
        cardIds: cardIds ? office.cardIds(cardIds) : cardId ? [cardId] : [],
        visibility: share,
        ownerId: agentId,
        source: cardId ? { kind: 'card', cardId } : { kind: 'chat', agentId },
        kind: 'document',
      },
      agentId,
    )
    // The author counts as having seen its own text. The check through withOthers in doc_update
    // depends on that when the same agent changes the document later.
    noteSeen(agent, doc)
    office.recordOutput(agentId, 'doc_create', office.docFile(doc.id), doc.id)
    // A turn that runs a task does not open the document on screen; one without a task, such as a
    // chat, does.
    if (!agent.turn?.taskId) office.emit({ type: 'doc_opened', agentId, docId: doc.id })
    const where = doc.visibility === 'workspace' ? 'shared with the workspace' : 'kept in this project'
    return { text: `Created doc ${doc.id} ("${doc.title}", ${where}).` }
  },
})

const docUpdate = defineTool({
  name: 'doc_update',
  description:
    'Change a document of this project: its title, its Markdown body (replaced whole), or who can read it.',
  input: {
    id: z.string(),
    title: z.string().optional(),
    body: maybeText('The whole new Markdown body'),
    share,
  },
  run: ({ office, agent }, { id, title, body, share }) => {
    // Looked up before the project's own notes, so that a shared document gets a refusal that
    // names its project instead of "No doc". foreignDocs has already left out ids this project
    // has, so an own document is not caught here.
    const foreign = foreignDocs(office).find(doc => doc.id === id)
    if (foreign) {
      return refusal(
        `Doc ${id} belongs to ${foreign.projectName} and is read-only here. Make a doc of your own instead.`,
      )
    }
    const before = office.teamNote(id)
    if (!before) return refusal(`No doc ${id}.`)
    // Undefined has two meanings, which the next check separates by looking at body: no body was
    // sent, so there is nothing to join, or a body was sent that can't be joined with what others
    // wrote since. Only the second is refused.
    const joined = body === undefined ? undefined : withOthers(agent, before, body)
    if (body !== undefined && joined === undefined) {
      return refusal(
        `Doc ${id} was changed since you last read it. Read it again, and keep what others wrote.`,
      )
    }
    if (isKeptPrivate(office, share)) return refusal(KEPT_PRIVATE)
    // With share left out, the visibility key is missing altogether, not set to undefined. A
    // change of title alone passes an undefined body.
    const saved = office.rewriteNote(agent, {
      id,
      title: titleBy(agent, before, title),
      body: joined,
      ...(share && { visibility: share }),
    })
    // What is recorded as seen is the body the agent sent, not the joined one that was saved.
    // Lines that others added and this agent has not read must not count as seen.
    if (body !== undefined) noteSeen(agent, { ...saved, body })
    office.recordOutput(agent.info.id, 'doc_update', office.docFile(id), id)
    // When no body was sent, both sides are undefined and therefore equal, so a change of title or
    // sharing doesn't claim that texts were joined.
    return { text: `Updated doc ${id}.${joined === body ? '' : JOINED}${renamed(saved, title)}` }
  },
})

const docList = defineTool({
  name: 'doc_list',
  description:
    "List this project's documents, and the ones other projects shared to the workspace (read-only, with their project's name).",
  input: {},
  readOnly: true,
  // The two kinds of row differ on purpose: own documents say who owns them and whether they are
  // shared, foreign ones name their project and carry readOnly, which tells the agent not to try
  // doc_update on them.
  run: ({ office }) =>
    listing([
      ...office.teamNotes.map(doc => {
        const { id, title, ownerId, visibility } = doc
        return { id, title, owner: ownerId, shared: visibility === 'workspace', updated: lastEdit(doc) }
      }),
      ...foreignDocs(office).map(doc => {
        const { id, title, projectName, readOnly } = doc
        return { id, title, project: projectName, readOnly, updated: lastEdit(doc) }
      }),
    ]),
})

const docRead = defineTool({
  name: 'doc_read',
  description: "Read a document, this project's or one shared to the workspace.",
  input: { id: z.string() },
  readOnly: true,
  run: ({ office, agent }, { id }) => {
    // The project's own document wins. Reading it is recorded, because doc_update compares against
    // what was seen; a foreign document needs no such record, as doc_update refuses it anyway.
    const own = office.teamNote(id)
    if (own) {
      noteSeen(agent, own)
      return { text: `# ${own.title}\n\n${own.body}` }
    }
    const doc = foreignDocs(office).find(each => each.id === id)
    if (!doc) return refusal(`No doc ${id}.`)
    return { text: `# ${doc.title}\n\n(From ${doc.projectName}, read-only.)\n\n${doc.body}` }
  },
})

export const DOC_TOOLS = [docCreate, docUpdate, docList, docRead]

/** A copy of this project's folder has documents with the same ids; this project's own count. */
const foreignDocs = (office: Office): readonly SharedDoc[] => {
  // Taken from all notes, not just teamNotes, so any note here hides a shared document with the
  // same id. With n1 and n2 here and n2 and n3 shared, only n3 is left.
  const own = new Set(office.notes.map(({ id }) => id))
  return office.sharedDocs().filter(({ id }) => !own.has(id))
}

/**
 * Blocks just an explicit "workspace". An undefined visibility or "project" passes whatever the
 * setting is.
 */
const isKeptPrivate = ({ settings }: Office, visibility: Note['visibility']): boolean =>
  visibility === 'workspace' && settings.docSharing !== 'workspace'

const KEPT_PRIVATE =
  "This project keeps its docs private, so it can't share one with the workspace. Leave share out."
