/** Answers each text twice: when it begins, and with the blocks. */
import { blocksOf } from './blocks'

addEventListener('message', ({ data: text }: MessageEvent<string>) => {
  postMessage('begun')
  postMessage(blocksOf(text) ?? null)
})
