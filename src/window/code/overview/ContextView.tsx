/*
 * Draws an agent's context use as a headline percentage, a bar of coloured segments and a list of
 * categories. The categories are first cleared of empty ones and then parted by kind: deferred
 * ones stay out of the bar and appear in the list on request, while free space is listed but left
 * out of the bar. Bar and list share one calculation of width and one choice of colour, so a
 * segment and its list entry match.
 */
import { useState } from 'react'
import type { ContextCategory, ContextUse } from '../../../shared/agents/agents'
import { Button } from '../../ui/buttons/Button'
import { formatTokens, timeAgo } from '../../ui/format'
import './ContextView.css'

/** The colour tokens of the kinds of content that are known. */
const CATEGORY_COLORS: ReadonlyMap<string | undefined, string> = new Map([
  ['messages', 'ctx-messages'],
  ['mcp_tools', 'ctx-mcp-tools'],
  ['system_tools', 'ctx-system-tools'],
  ['skills', 'ctx-skills'],
  ['system_prompt', 'ctx-system-prompt'],
  ['mcp_instructions', 'ctx-mcp-instructions'],
  ['custom_agents', 'ctx-custom-agents'],
  ['memory_files', 'ctx-memory-files'],
  ['autocompact_buffer', 'ctx-buffer'],
  ['compact_buffer', 'ctx-buffer'],
])

/**
 * A category whose id is missing or not in the map still gets a colour: "skills" gives
 * var(--ctx-skills), an unknown id gives var(--ctx-other).
 */
const colorFor = ({ id }: ContextCategory): string => `var(--${CATEGORY_COLORS.get(id) ?? 'ctx-other'})`

/** How full an agent's context window was after its last turn, and what filled it. */
export const ContextView = ({ context }: { readonly context: ContextUse }) => {
  const { categories, totalTokens, maxTokens, percentage, at } = context
  const [showsDeferred, setShowsDeferred] = useState(false)
  // Categories of zero tokens would add segments without width and rows that say nothing.
  const counted = categories.filter(({ tokens }) => tokens > 0)
  // Free space stays in here for the list; the bar filters it out, so that its unfilled end stands
  // for it.
  const inside = counted.filter(({ kind }) => kind !== 'deferred')
  const deferred = counted.filter(({ kind }) => kind === 'deferred')
  // Serves as the CSS width of a segment and as the text in the list: 30,000 of 200,000 tokens
  // gives "15.0%" for both. It needs maxTokens to be above zero.
  const shareOf = (tokens: number): string => `${((tokens / maxTokens) * 100).toFixed(1)}%`
  return (
    <div className="context-use">
      <p>
        <b>{`${Math.round(percentage)}% used`}</b>
        <span className="muted">{`${formatTokens(totalTokens)} / ${formatTokens(maxTokens)}`}</span>
      </p>
      <div className="context-bar">
        {inside
          .filter(({ kind }) => kind !== 'free')
          .map(category => (
            <span
              key={category.name}
              style={{ width: shareOf(category.tokens), background: colorFor(category) }}
              data-tip={`${category.name}: ${formatTokens(category.tokens)}`}
            />
          ))}
      </div>
      <ul>
        {inside.map(category => (
          <Category key={category.name} category={category} share={shareOf(category.tokens)} />
        ))}
        {showsDeferred &&
          deferred.map(category => <Category key={category.name} category={category} share="—" />)}
      </ul>
      {deferred.length > 0 && (
        <Button kind="link" onClick={() => setShowsDeferred(!showsDeferred)}>
          {`${showsDeferred ? 'Hide' : 'Show'} deferred tools`}
        </Button>
      )}
      <p className="muted">{`Updated ${timeAgo(at)}`}</p>
    </div>
  )
}

type CategoryProps = { readonly category: ContextCategory; readonly share: string }

/**
 * Free space gets no inline colour, which leaves its marker to the stylesheet by way of the class
 * "context-free". The share comes as finished text because deferred categories show a dash in its
 * place.
 */
const Category = ({ category, share }: CategoryProps) => (
  <li className={`context-${category.kind}`}>
    <i style={{ background: category.kind === 'free' ? undefined : colorFor(category) }} />
    <span className="clip">{category.name}</span>
    <span>{formatTokens(category.tokens)}</span>
    <span>{share}</span>
  </li>
)
