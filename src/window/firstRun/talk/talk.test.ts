/*
 * Checks what shownTalk makes of the chat, the manager's status, the proposals and the connection:
 * the screen to show and, at times, a reply for the app to send. Each office is built from short
 * lines by officeOf, where the place of a line gives its time. The expected times can therefore be
 * counted off from BRIEF_AT.
 */
import { expect, test } from 'vitest'
import type { ConnectionStatus } from '../../../shared/accounts/connection'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Proposal } from '../../../shared/agents/proposals'
import type { ChatMessage } from '../../../shared/chat/chat'
import { droppedReply } from '../../../shared/focused/firstRun'
import { emptyOffice, type OfficeState } from '../../app/state/officeState'
import { shownTalk } from './talk'

const BRIEF_AT = 100_000

/**
 * The id is also the key of the chat and the sender of the setup below, so all three have to
 * change together.
 */
const lead: AgentInfo = {
  id: 'lead',
  name: 'Avery',
  role: 'General manager',
  color: '#4f8cf0',
  orchestrator: true,
  lead: false,
  status: 'idle',
  costUsd: 0,
  defaultPermissionMode: 'default',
}

const CONNECTION: ConnectionStatus = {
  method: 'claude',
  billedPerToken: false,
  keyRequired: false,
  connected: true,
  label: 'Max',
}

/** "me: …" is the owner's, "error: …" and "note: …" are the app's, and the rest is the manager's. */
const officeOf = (
  lines: readonly string[],
  status: AgentInfo['status'] = 'idle',
  proposal?: Partial<Proposal>,
): OfficeState => {
  // The brief is put first and gets BRIEF_AT itself; the first line given is at BRIEF_AT + 1, the
  // next at + 2.
  const chat = ['me: My shop needs help', ...lines].map((line, at): ChatMessage => {
    // A line without a known prefix leaves who undefined and is kept whole, line breaks included.
    const [, who, said = ''] = /^(?:(me|error|note): )?(.*)$/s.exec(line) ?? []
    const known = { id: String(at), at: BRIEF_AT + at, text: said }
    if (who === 'error') return { ...known, kind: 'note', tone: 'error' }
    if (who === 'note') return { ...known, kind: 'note' }
    // Only "me" is left as a prefix here, so anything else is the manager's.
    return { ...known, kind: who ? 'user' : 'assistant' }
  })
  // Made just after the brief and open to a decision. A row changes one field to make it one that
  // isn't offered.
  const setup: Proposal = {
    id: 'setup',
    kind: 'setup',
    status: 'proposed',
    createdAt: BRIEF_AT + 5,
    fromId: 'lead',
    agent: { name: 'Setup', role: '', instructions: '' },
    members: [],
    areas: [{ name: 'Sales', covers: '' }],
    ...proposal,
  }
  // An empty object counts as a proposal, which the row "a setup" relies on; leaving it out means
  // none.
  return {
    ...emptyOffice,
    agents: [{ ...lead, status }],
    messages: { lead: chat },
    proposals: proposal ? [setup] : [],
  }
}

/**
 * Built with droppedReply, so the row holds the very words that the app sends.
 */
const ENOUGH = `me: ${droppedReply('cap')}`
/**
 * Takes up BRIEF_AT + 1 to + 6, so a fourth question comes at + 7.
 */
const THREE = ['One?', 'me: 1', 'Two?', 'me: 2', 'Three?', 'me: 3']
const HEARD = 'Here’s what I heard: bread.'

// Rows are matched in part and name only the fields they are about. The same "Which town?" is a
// wait while the manager works and a question once it is idle, but an open setup is shown even
// during work. A fourth question isn't shown; the talk waits, and one more after the app's reply
// counts as stuck.
test.each<[string, OfficeState, object]>([
  ['the brief was just sent', officeOf([]), { kind: 'waiting', heardBack: false }],
  ['the manager writes', officeOf(['Which town?'], 'working'), { kind: 'waiting' }],
  ['it asks', officeOf(['Which town?']), { kind: 'question', text: 'Which town?', n: 1 }],
  ['it played back', officeOf([HEARD, 'note: Saved'], 'working'), { kind: 'waiting', heardBack: true }],
  ['it says no more', officeOf(['Fine.']), { kind: 'stuck', why: 'quiet' }],
  ['it waits for a permission', officeOf(['Which?'], 'needs_you'), { kind: 'stuck', why: 'needs' }],
  ['the sign-in was refused', officeOf(['error: Sign in again.']), { kind: 'stuck', why: 'error' }],
  ['it failed and is at it again', officeOf(['error: Busy', 'me: Again'], 'working'), { kind: 'waiting' }],
  ['an answer came after the failure', officeOf(['error: Busy', 'Which?']), { kind: 'question' }],
  ['nobody leads', { ...officeOf([]), agents: [] }, { kind: 'stuck', why: 'error', since: BRIEF_AT }],
  ['a fourth question', officeOf([...THREE, 'Four?']), { kind: 'waiting', heardBack: true }],
  ['the app said enough', officeOf([...THREE, 'Four?', ENOUGH]), { kind: 'waiting', heardBack: true }],
  ['and still it asks', officeOf([...THREE, 'Four?', ENOUGH, 'OK?']), { kind: 'stuck', why: 'quiet' }],
  ['a setup', officeOf(['Pick one?'], 'working', {}), { kind: 'pick', proposal: { id: 'setup' } }],
  ['a decided setup', officeOf(['Which?'], 'idle', { status: 'approved' }), { kind: 'question' }],
  ['someone else’s setup', officeOf(['Which?'], 'idle', { fromId: 'ada' }), { kind: 'question' }],
  ['an empty setup', officeOf(['Which?'], 'idle', { areas: [] }), { kind: 'question' }],
  ['an old setup', officeOf(['Which?'], 'idle', { createdAt: BRIEF_AT - 10_001 }), { kind: 'question' }],
  [
    'one more team',
    officeOf(['Which?'], 'idle', { newTeam: { name: 'Ads', covers: '', why: '' } }),
    { kind: 'question' },
  ],
])('%s', (_, office, talk) => expect(shownTalk(office, BRIEF_AT).talk).toMatchObject(talk))

test('the app answers what it was told, and what is one question too many, once', () => {
  const asked = officeOf(['What does your shop sell?'])
  expect(shownTalk(asked, BRIEF_AT).reply).toBeUndefined()
  // Compared whole: the question at BRIEF_AT + 1 is both what the reply answers and the moment
  // from which the wait counts.
  expect(shownTalk(asked, BRIEF_AT, 'Bread')).toEqual({
    talk: { kind: 'waiting', since: BRIEF_AT + 1, heardBack: false },
    reply: { text: droppedReply('known', 'Bread'), to: BRIEF_AT + 1 },
  })
  expect(shownTalk(officeOf([...THREE, 'Four?']), BRIEF_AT).reply?.text).toBe(droppedReply('cap'))
  // The app's reply is already in the chat, so a further question doesn't bring another.
  expect(shownTalk(officeOf([...THREE, 'Four?', ENOUGH, 'OK?']), BRIEF_AT).reply).toBeUndefined()
})

test('what was refused for want of a sign-in goes again after the next one, and counts once', () => {
  const refused = 'error: OAuth token has expired'
  const shown = (signedInAt: number | undefined, ...lines: readonly string[]) =>
    shownTalk(officeOf(lines), BRIEF_AT, undefined, { ...CONNECTION, signedInAt })
  // The refusal is at BRIEF_AT + 3, later than this sign-in, so nothing is sent again.
  expect(shown(BRIEF_AT, 'One?', 'me: 1', refused).talk).toMatchObject({ kind: 'stuck', why: 'error' })
  // The sign-in is later than this failure, but the failure isn't about signing in, so it stays a
  // problem.
  expect(shown(BRIEF_AT + 9, 'error: API Error 500').talk).toMatchObject({ kind: 'stuck', why: 'error' })
  // A sign-in at + 9 comes after the refusal at + 3, so the last answer, "1", goes again.
  expect(shown(BRIEF_AT + 9, 'One?', 'me: 1', refused)).toMatchObject({
    talk: { kind: 'waiting' },
    reply: { text: '1', to: BRIEF_AT + 3 },
  })
  // The "1" is in the chat twice, yet "Two?" is still the second question.
  expect(shown(BRIEF_AT + 9, 'One?', 'me: 1', refused, 'me: 1', 'Two?').talk).toMatchObject({ n: 2 })
})
