/**
 * Parses in a worker that is ended when it takes too long. The parser's time can grow with the square of a text, in
 * more ways than anyone could list, and nothing else can stop it.
 */
import type { RootContent } from 'mdast'

/**
 * An honest text takes up to 0.02 ms of the processor for a character, in long tables and lists. A busy computer gives
 * it that only bit by bit.
 */
const limitFor = ({ length }: string): number => 5000 + length / 20

type Blocks = readonly RootContent[] | undefined

let worker: Worker | undefined
let last: Promise<unknown> = Promise.resolve()

/** One text after the other, so that each has its whole time. Gives nothing for one that wasn't through by then. */
export const blocksApart = (text: string): Promise<Blocks> => {
  const blocks = last.then(() => ask(text))
  last = blocks
  return blocks
}

const ask = (text: string): Promise<Blocks> =>
  new Promise(resolve => {
    const asked = (worker ??= new Worker(new URL('./blocks.worker.ts', import.meta.url), { type: 'module' }))
    const done = new AbortController()
    let limit: ReturnType<typeof setTimeout> | undefined
    const end = (blocks: Blocks): void => {
      clearTimeout(limit)
      done.abort()
      resolve(blocks)
    }
    const giveUp = (): void => {
      asked.terminate()
      worker = undefined
      end(undefined)
    }
    const hear = ({ data }: MessageEvent<'begun' | Blocks | null>): void => {
      if (data === 'begun') limit = setTimeout(giveUp, limitFor(text))
      else end(data ?? undefined)
    }
    asked.addEventListener('message', hear, { signal: done.signal })
    for (const failure of ['error', 'messageerror'])
      asked.addEventListener(failure, giveUp, { signal: done.signal })
    asked.postMessage(text, [])
  })
