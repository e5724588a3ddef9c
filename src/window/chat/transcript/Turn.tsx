import type { ReactNode } from 'react'
import { memo, useMemo, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { isOwn } from '../../../shared/chat/chat'
import { staysOpen } from '../../../shared/chat/earlierReplies'
import { Avatar } from '../../agents/Avatar'
import { StatusBadge } from '../../agents/StatusBadge'
import { Markdown } from '../../markdown/Markdown'
import { Written } from '../../markdown/Written'
import { clockTime, duration, timeAgo } from '../../ui/format'
import { useNow } from '../../ui/useNow'
import { useUntilLetGo } from '../../ui/useUntilLetGo'
import type { Drawing } from './drawing'
import { FoldedWork } from './FoldedWork'
import { LiveStatus } from './LiveStatus'
import { useFullTime } from './MsgFoot'
import type { Inline } from './placeInline'
import { placeInline } from './placeInline'
import { QuietFold } from './QuietFold'
import { Drawn, showsSteps, turnItems } from './turnItems'
import type { TranscriptTurn, TurnFold } from './turns'
import { foldTurn, isBare, isTool, keptFirst, startOf } from './turns'

/** What only the last turn of a chat shows. */
export type Now = {
  readonly agent: AgentInfo
  readonly typing: boolean
  /** The reply that is streaming in. */
  readonly streaming: ReactNode
}

type TurnProps = {
  readonly turn: TranscriptTurn
  /** Its name in the chat. */
  readonly name: string
  readonly drawing: Drawing
  /** Only for the last turn. */
  readonly now?: Now
}

/**
 * A message of the person, or the start of a run, and all that came of it. Its parts lie side by side, each under its own
 * key: so what stays when the turn ends is the same element as before, with all that was opened, typed or selected in it.
 */
export const Turn = memo(({ turn, name, drawing, now }: TurnProps) => {
  // The end moves cards to the words that name them. One that is being pressed stays until it is let go.
  const { value: live, whilePressed } = useUntilLetGo(now !== undefined && now.agent.status !== 'idle')
  const simple = drawing.view === 'simple'
  const fold = useMemo(() => (live ? null : foldTurn(turn, !simple)), [live, turn, simple])
  const { cardKeys } = drawing
  const inline = useMemo(
    () => placeInline(turn, fold, live ? undefined : cardKeys),
    [turn, fold, live, cardKeys],
  )
  const [wasLive, setWasLive] = useState(live)
  if (live && !wasLive) setWasLive(true)
  const { head } = turn
  const parts = { turn, drawing, inline }
  return (
    <article className="turn" {...(live && whilePressed)}>
      {[
        head && (
          <Drawn
            key={head.id}
            message={head}
            draw={head.kind === 'user' ? drawing.renderUser : drawing.renderOther}
          />
        ),
        ...(live && now
          ? liveParts({ turn, drawing, now })
          : !fold
            ? plainParts(parts)
            : simple
              ? answerParts({ ...parts, fold })
              : workParts({ ...parts, fold, name, animate: wasLive })),
        !live && !(simple && isBare(fold)) && <TurnFoot key="foot" {...{ turn, drawing, now }} />,
      ]}
    </article>
  )
})

type PartProps = { readonly turn: TranscriptTurn; readonly drawing: Drawing }
type Parts = readonly ReactNode[]

const liveParts = ({ turn, drawing, now }: PartProps & { readonly now: Now }): Parts => [
  ...turnItems({ items: turn.items, drawing, live: true }),
  now.typing && (
    <div key="typing" className="reply read">
      <Written value={turn.items.findLast(isOwn)}>{now.streaming}</Written>
    </div>
  ),
  <LiveStatus
    key="status"
    agent={now.agent}
    typing={now.typing}
    since={startOf(turn)}
    detailed={drawing.prefs.toolDisplay === 'detailed'}
    stepping={showsSteps(drawing) && turn.items.some(item => isTool(item) && !item.done)}
  />,
]

type EndedProps = PartProps & { readonly inline: Inline }

/** A finished turn without steps. Cards that no reply names come last. */
const plainParts = ({ turn, drawing, inline: { cards, placed } }: EndedProps): Parts => {
  const keyed = turn.items.filter(item => drawing.cardKeys?.(item))
  const others = turn.items.filter(item => !keyed.includes(item))
  const unplaced = keyed.filter(({ id }) => !placed.has(id))
  return turnItems({ items: [...others, ...unplaced], drawing, cards })
}

type FoldedProps = EndedProps & { readonly fold: TurnFold }

const changesOf = ({ fold, drawing }: FoldedProps): Parts =>
  fold.changes.map(message => <Drawn key={message.id} message={message} draw={drawing.renderOther} />)

/** What is left of a finished turn where nobody opens its work. */
const answerParts = (props: FoldedProps): Parts => {
  const { fold, drawing, inline } = props
  const after = fold.after.filter(({ id }) => !inline.placed.has(id))
  const notes = keptFirst(after)
  return [
    fold.changes.length > 0 && <div key="changes">{changesOf(props)}</div>,
    ...turnItems({ items: notes, drawing }),
    ...earlierReplies(fold, drawing),
    ...turnItems({ items: fold.summary, drawing, cards: inline.cards }),
    ...turnItems({ items: after.filter(message => !notes.includes(message)), drawing }),
  ]
}

/** Nothing that was written to the owner is out of reach. Passing remarks stand behind one line. */
const earlierReplies = ({ earlier, summary }: TurnFold, drawing: Drawing): Parts => {
  const last = summary.at(-1)?.text ?? ''
  const open = earlier.filter(reply => staysOpen(reply, last))
  const remarks = earlier.filter(reply => !open.includes(reply))
  return [
    remarks.length > 0 && (
      <QuietFold key="remarks" label="Said along the way">
        <Markdown text={remarks.map(({ text }) => text).join('\n\n')} />
      </QuietFold>
    ),
    ...open.flatMap(message => turnItems({ items: [message], drawing })),
  ]
}

/** A finished turn whose work opens from one line above the answer. */
const workParts = (props: FoldedProps & { readonly name: string; readonly animate: boolean }): Parts => {
  const { fold, drawing, inline, name, animate } = props
  return [
    <FoldedWork
      key="work"
      {...{ fold, name, animate }}
      files={drawing.filesChanged?.(fold.changes.map(({ turnId }) => turnId)) ?? 0}
      actions={changesOf(props)}
      steps={() => turnItems({ items: fold.work, drawing, everyStep: true })}
    />,
    ...turnItems({ items: fold.summary, drawing, cards: inline.cards }),
    ...turnItems({ items: fold.after.filter(({ id }) => !inline.placed.has(id)), drawing }),
  ]
}

/** Who answered, when, and how long it took. */
const TurnFoot = ({ turn, drawing, now }: PartProps & { readonly now: Now | undefined }) => {
  const { agent, view } = drawing
  const { items } = turn
  const end = items.at(-1)?.at
  if (end === undefined || !items.some(isOwn)) return null
  const took = end - startOf(turn)
  return (
    <footer className="turn-foot">
      <Avatar agent={agent} size={16} />
      <span className="phrase">
        <span className="clip">{agent.name}</span>
        {now && view === 'developer' ? <StatusBadge agent={now.agent} typing={now.typing} compact /> : ' · '}
        <EndTime at={end} relative={now !== undefined} />
        {view === 'developer' && took > 0 && ` · ${duration(took)}`}
      </span>
    </footer>
  )
}

const EndTime = ({ at, relative }: { readonly at: Timestamp; readonly relative: boolean }) => (
  <time dateTime={new Date(at).toISOString()} data-tip={useFullTime(at)}>
    {relative ? <Ago at={at} /> : clockTime(at)}
  </time>
)

const Ago = ({ at }: { readonly at: Timestamp }) => timeAgo(at, useNow())
