/** Finds an icon for an agent whose file names none. */

/** The icon that fits an agent's name and role, as its file would name it: the first rule that matches. */
export const iconFor = (nameAndRole: string): string | undefined => {
  const rule = ICON_RULES.find(([pattern]) => pattern.test(nameAndRole))
  return rule && `preset:${rule[1]}`
}

/** A frontend engineer for "UI and styling" is a designer: the order matters. */
const ICON_RULES: readonly (readonly [pattern: RegExp, icon: string])[] = [
  [/\b(qa|test|quality)/i, 'qa'],
  [/secur/i, 'security'],
  [/design|brand|visual|creative|ux|ui\b/i, 'designer'],
  [/writ|copy|content|editor|docs/i, 'writer'],
  [/research/i, 'researcher'],
  [/data|analy|machine learning|scien|ml\b/i, 'data'],
  [/market|growth|seo|social/i, 'growth'],
  [/sales|revenue|account exec/i, 'sales'],
  [/financ|account|invest|stock|trad/i, 'stocks'],
  [/project manag|product manag|manager|planner|coordinat|\bpm\b/i, 'manager'],
  [/support|success|customer/i, 'support'],
  [/ops|operation|platform|infra|ci\/cd|release/i, 'ops'],
  [/launch|event/i, 'launch'],
  [/communit|volunteer/i, 'chat'],
  [/engineer|develop|code|frontend|backend|api|mobile|web/i, 'coder'],
]
