/** What is written and not sent in each channel of the teams' chats. */
import { useMemo } from 'react'
import { isListOf, isRecord, isText, withTexts } from '../../../shared/basics/shapes'
import { Drafts, useDraft } from '../../chat/composer/drafts'
import { useKnownTeam } from '../useTeam'

/** Something that was picked from the menu: its text in the draft, and the link that the message has in its place. */
export type Picked = {
  readonly text: string
  readonly md: string
  /** The agent that it asks. */
  readonly agentId?: string
  /** The teammate that it mentions. */
  readonly userId?: string
}

export type ChatDraft = { readonly text: string; readonly picked: readonly Picked[] }

const EMPTY: ChatDraft = { text: '', picked: [] }

const drafts = new Drafts()

/**
 * What the signed-in person began to write in a channel, and what replaces it. It outlives the page, links and all, and
 * whoever signs in next on this computer doesn't see it.
 */
export const useChatDraft = (channelId: string): readonly [ChatDraft, (change: DraftChange) => void] => {
  const userId = useKnownTeam()?.userId ?? ''
  const key = `team:${userId}:${channelId}`
  const stored = useDraft(drafts, key)
  const draft = useMemo(() => readDraft(stored), [stored])
  const setDraft = (change: DraftChange): void => {
    const next = change(readDraft(drafts.get(key)))
    drafts.set(key, next.text ? JSON.stringify(next) : '')
  }
  return [draft, setDraft]
}

type DraftChange = (draft: ChatDraft) => ChatDraft

const readDraft = (stored: string): ChatDraft => {
  if (!stored) return EMPTY
  try {
    const draft: unknown = JSON.parse(stored)
    return isDraft(draft) ? draft : EMPTY
  } catch {
    return EMPTY // Nobody but this file writes it.
  }
}

const isDraft = (value: unknown): value is ChatDraft =>
  isRecord(value) && isText(value.text) && isListOf(withTexts('text', 'md'), value.picked)
