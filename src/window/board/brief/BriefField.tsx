import type { FocusEvent, ReactNode } from 'react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { sameValue } from '../../../shared/basics/sameValue'
import { useStable } from '../../app/state/stable'
import { Markdown } from '../../markdown/Markdown'
import { Button } from '../../ui/buttons/Button'
import { TextArea } from '../../ui/fields/TextField'
import { CardSections } from '../CardSections'
import { ChangeWithAI } from './ChangeWithAI'
import { useBriefDraft, writeDraft } from './drafts'
import { isPacked, packSections, sectionsFromMarkdown, sectionsToMarkdown, unpackSections } from './sections'
import './brief.css'

type BriefFieldProps = {
  /** Names the edit that isn't saved yet. */
  readonly draftKey: string
  /** The saved brief; of a structured one, its sections packed. */
  readonly text: string
  readonly structured?: boolean
  readonly editable: boolean
  readonly editing: boolean
  readonly onEditingChange: (editing: boolean) => void
  /** Stores the brief and nothing else: it never starts the work. */
  readonly onSave: (text: string) => void
  readonly onChange?: (text: string) => void
  /** More fields under the open editor. To go to one of them isn't to leave it. */
  readonly children?: ReactNode
}

/** A brief that is edited where it stands, and saved when it is left. */
export const BriefField = (props: BriefFieldProps) => {
  const { draftKey, text, editable, editing, onEditingChange, onSave, onChange } = props
  const [draft, setDraft] = useBriefDraft(draftKey)
  // The saved brief may have lost its sections since the edit began.
  const structured = props.structured === true || (draft !== undefined && isPacked(draft))
  const [heights, setHeights] = useState(NOT_MEASURED)
  const committed = useRef<string>(undefined)

  const commit = useStable((): void => {
    if (!editable || draft === undefined || draft === committed.current) return
    committed.current = draft
    if (draft.trim() && draft.trim() !== text.trim()) onSave(draft)
    writeDraft(draftKey, undefined)
  })
  const finish = useStable((): void => {
    commit()
    // An edit that came too late for its card stays, to be copied.
    if (editable || draft === committed.current) setDraft(undefined)
    onEditingChange(false)
  })
  const resume = useEffectEvent((): void => {
    if (draft !== undefined && editable && !editing) onEditingChange(true)
  })
  useEffect(() => {
    resume()
    return commit
  }, [commit])

  const type = (typed: string): void => {
    committed.current = undefined
    setDraft(typed)
    onChange?.(typed)
  }
  const isOpen = editing && editable
  return (
    <FocusArea onLeave={commit} afterLeave={finish} active={isOpen}>
      {!editable && draft !== undefined ? (
        <LostEdit
          text={structured ? sectionsToMarkdown(unpackSections(draft)) : draft}
          onDiscard={() => setDraft(undefined)}
        />
      ) : isOpen ? (
        <BriefEditor {...{ structured, heights }} value={draft ?? text} onType={type} onFinish={finish}>
          {props.children}
        </BriefEditor>
      ) : (
        <BriefText
          {...{ text, structured }}
          onMeasured={
            editable ? now => setHeights(before => (sameValue(before, now) ? before : now)) : undefined
          }
        />
      )}
    </FocusArea>
  )
}

/** How tall the brief and each of its sections were to read, in pixels. The boxes take as much. */
type Heights = { readonly whole?: number; readonly sections: readonly number[] }

const NOT_MEASURED: Heights = { sections: [] }

type BriefTextProps = {
  readonly text: string
  readonly structured: boolean
  readonly onMeasured: ((heights: Heights) => void) | undefined
}

const BriefText = ({ text, structured, onMeasured }: BriefTextProps) => {
  const ref = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (!ref.current || !onMeasured) return
    const sections = Array.from(ref.current.querySelectorAll('section'), ({ offsetHeight }) => offsetHeight)
    onMeasured({ whole: ref.current.offsetHeight, sections })
  })
  return (
    <div ref={ref} className={structured ? undefined : 'read'}>
      {structured ? <CardSections card={unpackSections(text)} /> : <Markdown text={text} />}
    </div>
  )
}

type BriefEditorProps = {
  readonly value: string
  readonly structured: boolean
  readonly heights: Heights
  readonly onType: (text: string) => void
  readonly onFinish: () => void
  readonly children: ReactNode
}

const BriefEditor = ({ value, structured, heights, onType, onFinish, children }: BriefEditorProps) => {
  const ref = useRef<HTMLDivElement>(null)
  useEffect(() => ref.current?.querySelector('textarea')?.focus({ preventScroll: true }), [])
  const sections = structured ? unpackSections(value) : undefined
  return (
    <div
      ref={ref}
      role="presentation"
      className="brief-editor"
      onKeyDown={press => {
        if (press.key !== 'Escape' || press.nativeEvent.isComposing) return
        press.preventDefault()
        press.stopPropagation()
        onFinish()
      }}
    >
      {sections ? (
        <CardSections
          card={sections}
          edit={{
            heights: heights.sections,
            onChange: (key, text) => onType(packSections({ ...sections, [key]: text })),
          }}
        />
      ) : (
        <TextArea aria-label="Brief" style={{ minHeight: heights.whole }} value={value} onChange={onType} />
      )}
      {sections ? (
        <ChangeWithAI
          text={sectionsToMarkdown(sections)}
          check={rewritten => (sectionsFromMarkdown(rewritten) ? undefined : SECTION_LOST)}
          onText={rewritten => onType(packSections(sectionsFromMarkdown(rewritten) ?? sections))}
        />
      ) : (
        <ChangeWithAI text={value} onText={onType} />
      )}
      {children}
    </div>
  )
}

const SECTION_LOST =
  'The rewrite lost a section (Problem, Solution or Done when), so nothing changed. Try again.'

const LostEdit = ({ text, onDiscard }: { readonly text: string; readonly onDiscard: () => void }) => (
  <div className="brief-editor">
    <p className="muted">
      This edit wasn't saved before the card was decided. It's kept here so you can copy it.
    </p>
    <pre className="brief-lost">{text}</pre>
    <div className="brief-buttons">
      <Button size="small" onClick={() => void navigator.clipboard.writeText(text)}>
        Copy
      </Button>
      <Button size="small" kind="quiet" onClick={onDiscard}>
        Discard
      </Button>
    </div>
  </div>
)

type FocusAreaProps = {
  readonly active: boolean
  /** The focus is going elsewhere. */
  readonly onLeave: () => void
  /** And now the contents may change their size. */
  readonly afterLeave: () => void
  readonly children: ReactNode
}

/** A press on a button of the same card has this long to become a click, in milliseconds. */
const PRESS_MS = 400

/** Tells when the focus leaves all that is in it. Closing at once would move a button away from under its press. */
const FocusArea = ({ active, onLeave, afterLeave, children }: FocusAreaProps) => {
  const [isLeaving, setLeaving] = useState(false)
  const settle = useEffectEvent((): void => {
    setLeaving(false)
    afterLeave()
  })
  useEffect(() => {
    if (!isLeaving) return
    const end = (): void => settle()
    const timer = setTimeout(end, PRESS_MS)
    window.addEventListener('click', end)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('click', end)
    }
  }, [isLeaving])

  const blur = ({ currentTarget, target, relatedTarget }: FocusEvent): void => {
    // When only the window lost the focus, the person has gone to look something up.
    if (!active || currentTarget.contains(relatedTarget) || document.activeElement === target) return
    onLeave()
    if (relatedTarget?.closest('.card, dialog')) setLeaving(true)
    else afterLeave()
  }
  return (
    <div onBlur={blur} onFocus={() => setLeaving(false)}>
      {children}
    </div>
  )
}
