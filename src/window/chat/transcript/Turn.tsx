import type { ReactNode } from 'react'
import { memo, useMemo, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { isOwn } from '../../../shared/chat/chat'
import { staysOpen } from '../../../shared/chat/earlierReplies'
import { Avatar } from '../../agents/Avatar'
import { StatusBadge } from '../../agents/StatusBadge'
import { Markdown } from '../../markdown/Markdown'
import { clockTime, duration, timeAgo } from '../../ui/format'
import { useNow } from '../../ui/useNow'
import type { Drawing } from './drawing'
import { FoldedWork } from './FoldedWork'
import { LiveStatus } from './LiveStatus'
import { useFullTime } from './MsgFoot'
import { placeInline } from './placeInline'
import { QuietFold } from './QuietFold'
import { Drawn, showsSteps, TurnItems } from './TurnItems'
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

/** A message of the person, or the start of a run, and all that came of it. */
export const Turn = memo(({ turn, name, drawing, now }: TurnProps) => {
  const live = now !== undefined && now.agent.status !== 'idle'
  const opens = drawing.view === 'developer'
  const fold = useMemo(() => (live ? null : foldTurn(turn, opens)), [live, turn, opens])
  const [wasLive, setWasLive] = useState(live)
  if (live && !wasLive) setWasLive(true)
  const { head } = turn
  return (
    <article className="turn">
      {head && (
        <Drawn message={head} draw={head.kind === 'user' ? drawing.renderUser : drawing.renderOther} />
      )}
      {live ? (
        <LiveItems {...{ turn, drawing, now }} />
      ) : fold ? (
        <FoldedTurn {...{ turn, name, drawing, fold }} animate={wasLive} />
      ) : (
        <PlainTurn {...{ turn, drawing }} />
      )}
      {!live && !(drawing.view === 'simple' && isBare(fold)) && <TurnFoot {...{ turn, drawing, now }} />}
    </article>
  )
})

type PartProps = { readonly turn: TranscriptTurn; readonly drawing: Drawing }

const LiveItems = ({ turn, drawing, now }: PartProps & { readonly now: Now }) => (
  <>
    <TurnItems items={turn.items} drawing={drawing} live />
    {now.typing && <div className="reply read">{now.streaming}</div>}
    <LiveStatus
      agent={now.agent}
      typing={now.typing}
      since={startOf(turn)}
      detailed={drawing.prefs.toolDisplay === 'detailed'}
      stepping={showsSteps(drawing) && turn.items.some(item => isTool(item) && !item.done)}
    />
  </>
)

/** A finished turn without steps. Cards that no reply names come last. */
const PlainTurn = ({ turn, drawing }: PartProps) => {
  const { cardKeys } = drawing
  const { cards, placed } = useMemo(() => placeInline(turn, null, cardKeys), [turn, cardKeys])
  const keyed = turn.items.filter(item => cardKeys?.(item))
  const others = turn.items.filter(item => !keyed.includes(item))
  const unplaced = keyed.filter(({ id }) => !placed.has(id))
  return <TurnItems items={[...others, ...unplaced]} drawing={drawing} cards={cards} />
}

/** The finished turns whose work the person has opened. It lasts until the window closes. */
const openedWork = new Set<string>()

type FoldedTurnProps = PartProps & {
  readonly name: string
  readonly fold: TurnFold
  readonly animate: boolean
}

const FoldedTurn = ({ turn, name, drawing, fold, animate }: FoldedTurnProps) => {
  const { cardKeys, filesChanged, view, renderOther } = drawing
  const { cards, placed } = useMemo(() => placeInline(turn, fold, cardKeys), [turn, fold, cardKeys])
  const [open, setOpen] = useState(() => openedWork.has(name))
  const after = fold.after.filter(({ id }) => !placed.has(id))
  const summary = <TurnItems items={fold.summary} drawing={drawing} cards={cards} />
  const changes = fold.changes.map(message => <Drawn key={message.id} message={message} draw={renderOther} />)

  if (view === 'simple') {
    const notes = keptFirst(after)
    return (
      <>
        {changes.length > 0 && <div className="turn-changes">{changes}</div>}
        <TurnItems items={notes} drawing={drawing} />
        <EarlierReplies fold={fold} drawing={drawing} />
        {summary}
        <TurnItems items={after.filter(message => !notes.includes(message))} drawing={drawing} />
      </>
    )
  }
  const toggle = (): void => {
    if (open) openedWork.delete(name)
    else openedWork.add(name)
    setOpen(!open)
  }
  return (
    <FoldedWork
      fold={fold}
      files={filesChanged?.(fold.changes.map(({ turnId }) => turnId)) ?? 0}
      open={open}
      animate={animate}
      onToggle={toggle}
      actions={changes}
      body={<TurnItems items={fold.work} drawing={drawing} everyStep />}
      summary={summary}
      after={<TurnItems items={after} drawing={drawing} />}
    />
  )
}

/** Nothing that was written to the owner is out of reach. Passing remarks stand behind one line. */
const EarlierReplies = ({
  fold: { earlier, summary },
  drawing,
}: Pick<FoldedTurnProps, 'fold' | 'drawing'>) => {
  const last = summary.at(-1)?.text ?? ''
  const open = earlier.filter(reply => staysOpen(reply, last))
  const remarks = earlier.filter(reply => !open.includes(reply))
  return (
    <>
      {remarks.length > 0 && (
        <QuietFold label="Said along the way">
          <Markdown text={remarks.map(({ text }) => text).join('\n\n')} />
        </QuietFold>
      )}
      {open.map(message => (
        <TurnItems key={message.id} items={[message]} drawing={drawing} />
      ))}
    </>
  )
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
      <span className="clip">{agent.name}</span>
      {now && view === 'developer' && <StatusBadge agent={now.agent} typing={now.typing} compact />}
      <EndTime at={end} relative={now !== undefined} />
      {view === 'developer' && took > 0 && <span>{`· ${duration(took)}`}</span>}
    </footer>
  )
}

const EndTime = ({ at, relative }: { readonly at: Timestamp; readonly relative: boolean }) => (
  <time dateTime={new Date(at).toISOString()} data-tip={useFullTime(at)}>
    {relative ? <Ago at={at} /> : clockTime(at)}
  </time>
)

const Ago = ({ at }: { readonly at: Timestamp }) => timeAgo(at, useNow())
