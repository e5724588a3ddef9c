import type { KeyboardEvent, Ref } from 'react'
import { useEffect, useEffectEvent, useImperativeHandle, useRef, useState } from 'react'
import type { Copied, PageNews, PageQuestion, PageState } from '../../shared/channels/embeddedPages'
import { Button } from './buttons/Button'
import { inputHandlers, listenToWheel } from './embedded/input'
import { PageLink } from './embedded/link'
import { Question } from './embedded/Question'
import { drawFrame, watchView } from './embedded/view'
import { Empty } from './Empty'
import './EmbeddedPage.css'

export type EmbeddedPageProps = {
  /** The browser session that it lives in: `browserPartition` of an open project. For another one, change `key`. */
  readonly partition: string
  /** Its first address. */
  readonly start?: string
  /** Its spoken name. */
  readonly label: string
  readonly ref?: Ref<EmbeddedPageControls>
  /** Each time a document is ready in it, with the id by which the engine knows the page. */
  readonly onReady?: (id: string) => void
  /** Whenever its address, title or history may have changed, even if they didn't. */
  readonly onChange?: (state: PageState) => void
  /** It ended by itself, or couldn't be opened. */
  readonly onEnd?: () => void
  /** The key presses that the app keeps for itself. All others go to the page, Tab too. */
  readonly keepsKey?: (press: KeyboardEvent) => boolean
}

export type EmbeddedPageControls = {
  readonly load: (address: string) => void
  readonly back: () => void
  readonly forward: () => void
  readonly reload: () => void
  readonly stop: () => void
}

/**
 * A page of another site. It runs in a browser of its own; here are pictures of it, and what the person does over
 * them goes to the page. It fills the element around it, and goes on without pictures while nobody can see it.
 */
export const EmbeddedPage = ({
  partition,
  start,
  label,
  ref,
  onReady,
  onChange,
  onEnd,
  keepsKey = () => false,
}: EmbeddedPageProps) => {
  const canvas = useRef<HTMLCanvasElement>(null)
  const surface = useRef<HTMLTextAreaElement>(null)
  /** Another one opens the page anew. */
  const [link, setLink] = useState(() => new PageLink())
  const [problem, setProblem] = useState<string>()
  const [state, setState] = useState<PageState>()
  const [question, setQuestion] = useState<PageQuestion>()

  const end = (why: string): void => {
    setProblem(why)
    onEnd?.()
  }

  const hear = useEffectEvent((news: PageNews, id: string): void => {
    switch (news.type) {
      case 'ready':
        return onReady?.(id)
      case 'state':
        setState(news)
        return onChange?.(news)
      case 'frame':
        return void drawFrame(canvas.current, news.image).then(() =>
          link.tell({ type: 'drawn', cast: news.cast }),
        )
      case 'cursor':
        return surface.current?.style.setProperty('cursor', news.cursor)
      case 'copied':
        return link.mayCopy ? void writeClipboard(news.copied) : undefined
      case 'question':
        return setQuestion(news.question)
      case 'closed':
        return end('The page ended unexpectedly.')
    }
  })

  const open = useEffectEvent(() => link.open(partition, state?.address ?? start, hear, end))

  useEffect(() => {
    if (!surface.current) return
    const ends = [
      open(),
      watchView(surface.current, view => link.tell({ type: 'view', ...view })),
      listenToWheel(surface.current, link.tell),
    ]
    return () => {
      for (const stop of ends) stop()
    }
  }, [link])

  useImperativeHandle(
    ref,
    () => ({
      load: address => link.tell({ type: 'load', address }),
      back: () => link.tell({ type: 'back' }),
      forward: () => link.tell({ type: 'forward' }),
      reload: () => link.tell({ type: 'reload' }),
      stop: () => link.tell({ type: 'stop' }),
    }),
    [link],
  )

  const answer = (accept: boolean, text?: string): void =>
    link.tell({ type: 'answer', accept, ...(text !== undefined && { text }) })

  const openAgain = (): void => {
    setProblem(undefined)
    setQuestion(undefined)
    // The last picture is of a page that is gone, and its browser may have to start again.
    if (canvas.current) canvas.current.width = 0
    if (state) onChange?.({ ...state, loading: true })
    setLink(new PageLink())
  }

  return (
    <div className="embedded-page">
      <textarea
        ref={surface}
        aria-label={state?.title ? `${label}: ${state.title}` : label}
        spellCheck={false}
        autoComplete="off"
        {...inputHandlers({ send: link.tell, keepsKey })}
      />
      <canvas ref={canvas} />
      {question && <Question {...question} from={state?.address} page={surface} onAnswer={answer} />}
      {problem && (
        <Empty icon="warning" title={problem}>
          <Button onClick={openAgain}>Open again</Button>
        </Empty>
      )}
    </div>
  )
}

const writeClipboard = async ({ text, html }: Copied): Promise<void> => {
  const item = new ClipboardItem({ 'text/plain': text, ...(html && { 'text/html': html }) })
  await navigator.clipboard.write([item]).catch(() => undefined) // The window has just lost the focus.
}
