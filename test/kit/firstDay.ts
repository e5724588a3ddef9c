/** What the model says on a bakery's first day, whoever is asked and in whatever order. */
import { join } from 'node:path'
import { type ScriptedModel, tool } from './model'

/** Ada was there before the setup, so she leads the Sales team. */
export const ADA_FILE = {
  '.halvo/agents/ada.md': '---\nname: Ada\nrole: Seller\narea: sales\nhiredAt: 1\n---\n',
}

/**
 * The two hires differ in name alone. Rules further down find them again by that name.
 */
const hire = (name: string) => ({
  name,
  role: 'Helper',
  why: '',
  responsibilities: 'All.',
  scope: 'Money.',
  check: 'Sam.',
})

/**
 * Puts the whole day into the model as pairs of a pattern and what it answers. One answer's words
 * come back as a later pattern, so a changed brief, option or title has to change in both places.
 */
export function scriptFirstDay(model: ScriptedModel, folder: string): void {
  const finish = tool('mcp__workspace__finish_card', { status: 'done', sure: true })
  const checklist = (...items: readonly object[]) => tool('mcp__workspace__start_checklist', { items })
  const question = (text: string) => ({ kind: 'question', text })
  const ask = (text: string, ...options: readonly string[]) =>
    tool('mcp__workspace__ask_user', { question: text, options })

  // This pattern fits any line of text, so the rules below can count only if a later match goes
  // before an earlier one. Keep it first.
  model.on(/./, 'Fine.')
  const areas = [
    { name: 'Sales', covers: 'Selling bread', knows: 'Rye sells best.', hire: hire('Maya') },
    { name: 'Kitchen', covers: 'Baking', hire: hire('Theo') },
  ]
  model.on(/I run a bakery/, tool('mcp__office__propose_setup', { areas, reasoning: 'Two kinds of work.' }))
  model.on(/\[New hire\] Maya/, '## The business\n\nBread, for Maya.')
  model.on(/\[New hire\] Theo/, '## The business\n\nBread, for Theo.')
  // Unlike a dot, [^] takes line breaks too, so the name may stand many lines after the tag.
  model.on(/<starter-pack>[^]*for Theo/, checklist(question('Which oven?')), 'Hello!')
  model.on(
    /<starter-pack>[^]*for Maya/,
    checklist(question('Who buys?'), question('Which prices?'), question('Which colour?'), {
      kind: 'tool',
      text: 'Your files',
    }),
    'Hello!',
  )
  model.on(/\[Getting started questions\] Theo/, '1: The left one.')
  // Maya's checklist has three questions, and this answers the first two by number. The third gets
  // no line.
  model.on(/\[Getting started questions\] Maya/, '1: Families.\n2: ASK.')
  model.on(/\[New hire question\]/, 'Brown, I guess.')
  const content = JSON.stringify({ mcpServers: { gdrive: { type: 'http', url: 'https://127.0.0.1:9/mcp' } } })
  model.on(
    /asked you to help the owner/,
    tool('Write', { file_path: join(folder, '.mcp.json'), content }),
    'Connected.',
  )

  const rows = [
    { hire: 'theo', title: 'Loaves', brief: 'List the loaves.', quick: true },
    { hire: 'maya', title: 'Flyer', brief: 'Write the flyer.', rhythm: { every: 'week' } },
  ]
  model.on(/\[Plan the week\]/, tool('mcp__office__propose_week', { rows }), 'Planned.')
  // The poster's brief comes from the last rule below, so the job that follows the flyer ends here
  // as well.
  model.on(/List the loaves|Draft the poster/, finish, 'There.')
  model.on(/Write the flyer/, ask('Which tone?', 'Formal', 'Warm'))
  // Either answer to the first question leads to the second one.
  model.on(/The answer: Warm|Their answer: Formal/, ask('Which offer?', '$2 off', '$3 off'))
  model.on(
    /Their answer: \$2 off/,
    tool('mcp__workspace__doc_create', { title: 'Flyer', body: 'Bread!' }),
    finish,
    'There.',
  )
  model.on(/\[A hire's question\]/, '1: Warm')
  model.on(/Review this finished job/, 'VERDICT: PASS')
  model.on(/\[Task update\]/, 'Good.')
  // It repeats the chat, and with it what the owner asked for first.
  model.on(/\[Job done\]/, 'Nothing comes next.')
  // The rule above fits this text too, so this one has to come after it. The dots keep Maya and
  // the title on one line.
  model.on(
    /\[Job done\] Maya.*“Flyer”/,
    tool('mcp__office__start_next', { title: 'Poster', brief: 'Draft the poster.' }),
  )
}
