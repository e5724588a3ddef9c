import type { ISearchResultChangeEvent, SearchAddon } from '@xterm/addon-search'
import type { RefObject } from 'react'
import { useEffect, useState } from 'react'
import { useStable } from '../../app/state/stable'
import { withCombo } from '../../settings/keys'
import { Button } from '../../ui/buttons/Button'
import { onAppearance } from '../../ui/colors'
import { matchColors } from './theme'

type FindProps = {
  readonly search: SearchAddon
  readonly input: RefObject<HTMLInputElement | null>
  readonly onClose: () => void
}

export const FindInTerminal = ({ search, input, onClose }: FindProps) => {
  const [text, setText] = useState('')
  const [result, setResult] = useState<ISearchResultChangeEvent>()
  useEffect(() => input.current?.focus(), [input])
  useEffect(() => {
    const results = search.onDidChangeResults(setResult)
    return () => {
      results.dispose()
      search.clearDecorations()
    }
  }, [search])

  const find = (sought: string, way: 'next' | 'previous' | 'typed'): void => {
    if (!sought) {
      search.clearDecorations()
      setResult(undefined)
      return
    }
    const options = { decorations: matchColors() }
    if (way === 'previous') search.findPrevious(sought, options)
    else search.findNext(sought, { ...options, incremental: way === 'typed' })
  }
  // What was found keeps the colours that it was marked with.
  const markAnew = useStable(() => {
    search.clearDecorations()
    find(text, 'typed')
  })
  useEffect(() => onAppearance(markAnew), [markAnew])
  return (
    <search className="terminal-find">
      <input
        ref={input}
        className="text-field"
        placeholder="Find"
        aria-label="Find in terminal"
        value={text}
        onChange={({ target }) => {
          setText(target.value)
          find(target.value, 'typed')
        }}
        onKeyDown={press => {
          if (press.nativeEvent.isComposing) return
          if (press.key === 'Enter') find(text, press.shiftKey ? 'previous' : 'next')
          else if (press.key === 'Escape') onClose()
          else return
          press.preventDefault()
        }}
      />
      <output className="terminal-count num muted">{text && result && countOf(result)}</output>
      <Button
        icon="chevron-up"
        size="small"
        label="Previous match"
        data-repeats
        tip={withCombo('Previous match', 'Shift+Enter')}
        disabled={!text}
        onClick={() => find(text, 'previous')}
      />
      <Button
        icon="chevron-down"
        size="small"
        label="Next match"
        data-repeats
        tip={withCombo('Next match', 'Enter')}
        disabled={!text}
        onClick={() => find(text, 'next')}
      />
      <Button icon="close" size="small" label="Close find" tip="Close (Esc)" onClick={onClose} />
    </search>
  )
}

const countOf = ({ resultIndex, resultCount }: ISearchResultChangeEvent): string => {
  if (!resultCount) return 'No results'
  return resultIndex < 0 ? `${resultCount}+ matches` : `${resultIndex + 1} of ${resultCount}`
}
