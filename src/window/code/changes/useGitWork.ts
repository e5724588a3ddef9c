import { useRef } from 'react'
import type { GitStatus } from '../../../shared/channels/git'
import { api } from '../../app/state/api'
import { useAppEvent } from '../../app/appEvents'
import { useStable } from '../../app/state/stable'
import { useLive } from '../../app/state/useLive'
import { errorText } from '../../ui/format'
import type { Note } from '../StatusLine'
import { useDeed } from '../useDeed'

/** Names the next step of a longer piece of work. */
type Say = (label: string) => void

/** Does something, and gives what to say when it is done, if anything. */
export type GitStep = (say: Say) => Promise<string | void>

export type GitWork = {
  /** Nothing until it is known. */
  readonly status: GitStatus | undefined
  /** What runs now: one thing at a time. */
  readonly running: string | undefined
  readonly note: Note | undefined
  /** Counts what has ended. */
  readonly ended: number
  readonly run: (label: string, step: GitStep) => void
  readonly setNote: (note: Note | undefined) => void
  /** Asks the remote for news, and reads again. */
  readonly refresh: () => void
  /** Reads again. */
  readonly retry: () => void
}

const READ_EVERY_MS = 4000
const FETCH_EVERY_MS = 300_000

/** A project's working tree, kept current, and what the person has git do with it. */
export const useGitWork = (projectId: string): GitWork => {
  const { running, note, ended, run, setNote } = useDeed(projectId)
  /** Why the last reading failed. That is over as soon as one succeeds. */
  const unread = useRef<Note>(undefined)
  const readStatus = useStable(async (id: string): Promise<GitStatus> => {
    try {
      const found = await api.gitStatus(id)
      if (unread.current && unread.current === note) setNote(undefined)
      unread.current = undefined
      return found
    } catch (error) {
      unread.current = { text: errorText(error), failed: true }
      setNote(unread.current)
      throw error
    }
  })
  const { value: status, refresh: read } = useLive(readStatus, projectId, {
    everyMs: READ_EVERY_MS,
    paused: running !== undefined,
  })
  const fetchAndRead = useStable(async (id: string): Promise<void> => {
    await api.gitFetch(id)
    await read()
  })
  const { refresh } = useLive(fetchAndRead, projectId, { everyMs: FETCH_EVERY_MS })
  useAppEvent('app:repo-changed', () => void read())

  const runStep = useStable((label: string, step: GitStep): void => {
    void run(label, async say => {
      try {
        const done = await step(next => {
          say(next)
          void read()
        })
        return done ? { text: done } : undefined
      } finally {
        await read()
      }
    })
  })
  return {
    status,
    running,
    note,
    ended,
    run: runStep,
    setNote,
    refresh: () => void refresh(),
    retry: () => {
      setNote(undefined)
      void read()
    },
  }
}
