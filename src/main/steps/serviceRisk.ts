import { isText } from '../../shared/basics/shapes'
import type { RiskFinding, StepInput } from './scene'

/**
 * What an action of a connected service would do that needs the person. Only its name tells, and services name their
 * actions in many ways, so the words count within others too.
 */
export const serviceRisk = (service: string, action: string): RiskFinding | undefined => {
  const risk = ACTIONS.find(([, words]) => words.test(action))?.[0]
  return risk && { risk, target: service }
}

const ACTIONS: readonly (readonly [risk: RiskFinding['risk'], words: RegExp])[] = [
  ['spend', /pay|charge|purchase|checkout|order|subscri|invoice|refund|transfer/i],
  ['signin', /login|sign_?in|auth/i],
  [
    'send',
    /send|post|publish|reply|forward|draft|tweet|comment|message|invite|share|create_event|schedule|email/i,
  ],
  ['delete', /delete|remove|trash|archive|purge/i],
]

/** What one of Claude Code's own tools would put online or start there; nothing for all others. */
export const onlineToolRisk = (
  tool: string,
  { action, method = action, isolation }: StepInput,
): RiskFinding | undefined => {
  const target = tool === 'Agent' && isolation !== 'remote' ? undefined : ONLINE_TOOLS.get(tool)
  return target === undefined || (isText(method) && ONLY_LOOKS.test(method))
    ? undefined
    : { risk: 'send', target }
}

const ONLINE_TOOLS: ReadonlyMap<string, string> = new Map([
  ['Artifact', 'a page on the web'],
  ['Projects', 'a project on the web'],
  ['RemoteTrigger', 'an agent on the web'],
  ['Agent', 'an agent on the web'],
])

const ONLY_LOOKS =
  /^(?:project_(?:memory_)?)?(?:list|get|read|info|search|status|watch|unwatch|pin|unpin)(?:_|$)/
