import { useEffect, useState } from 'react'
import { wordCount } from '../../../shared/basics/words'
import type { AreaNote } from '../../../shared/channels/agents'
import { mergeLines } from '../../../shared/documents/mergeTexts'
import { api } from '../../app/state/api'
import { errorText } from '../../ui/format'

export type AreaNoteDraft = {
  /** Nothing until it has arrived. */
  readonly note: AreaNote | undefined
  /** What is typed, while the note is being edited. */
  readonly typed: string | undefined
  readonly type: (text: string | undefined) => void
  readonly words: number
  readonly isEdited: boolean
  readonly saving: boolean
  readonly problem: string | undefined
  /** Stores what was typed, or throws a sentence that says why not. */
  readonly save: () => Promise<void>
}

/** An agent's area note, and what the person makes of it. */
export const useAreaNote = (projectId: string, agentId: string): AreaNoteDraft => {
  const [note, setNote] = useState<AreaNote>()
  const [typed, setTyped] = useState<string>()
  const [saving, setSaving] = useState(false)
  const [problem, setProblem] = useState<string>()
  useEffect(() => {
    api.areaNote(projectId, agentId).then(setNote, (error: unknown) => setProblem(errorText(error)))
  }, [projectId, agentId])

  const isEdited = typed !== undefined && typed !== note?.text
  const type = (text: string | undefined): void => {
    setTyped(text)
    setProblem(undefined)
  }
  const save = async (): Promise<void> => {
    if (!note || typed === undefined || !isEdited) return type(undefined)
    setSaving(true)
    try {
      // Its agent may have rewritten it meanwhile. Should the two be too long together, both show.
      const now = await api.areaNote(projectId, agentId)
      const text = mergeLines(note.text, typed, now.text)
      setNote(now)
      setTyped(text)
      await api.saveAreaNote(projectId, agentId, text)
      setNote({ ...now, text: text.trim(), draft: false })
      type(undefined)
    } catch (error) {
      setProblem(errorText(error))
      throw error
    } finally {
      setSaving(false)
    }
  }
  return { note, typed, type, words: wordCount(typed ?? note?.text ?? ''), isEdited, saving, problem, save }
}
