/*
 * Checks which steps of an agent go ahead, which must be asked about, and how risky a step is
 * judged to be. Each test opens an office on a temporary project and asks it directly, with no
 * model running. View and asking are set through global setters, while the permission mode sits on
 * the agent. Later tests swap the browser's page facts to show whose word counts.
 */
import { expect, test } from 'vitest'
import { setAppView, setAskBeforeSteps } from '../../src/main/appView'
import type { LiveAgent } from '../../src/main/office/liveAgent'
import type { Office } from '../../src/main/office/office'
import type { PermissionMode } from '../../src/shared/permissions'
import type { View } from '../../src/shared/view'
import { atEnd } from '../kit/cleanup'
import { openOffice } from '../kit/office'
import { temporaryProject } from '../kit/project'

const open = async (): Promise<{ readonly office: Office; readonly agent: LiveAgent }> => {
  const { office } = await openOffice(await temporaryProject())
  return { office, agent: office.mustGet('lead') }
}

const LOOK = { command: 'ls' }
const PUSH = { command: 'git push' }
const HOOK = { command: 'echo x > .git/hooks/post-commit' }

test.each<
  [view: View, permissionMode: PermissionMode, asks: boolean, ahead: boolean, mustAsk: readonly object[]]
>([
  ['simple', 'acceptEdits', false, true, [PUSH, HOOK]],
  ['simple', 'auto', false, true, [PUSH, HOOK]],
  // Who wants to be asked about more isn't asked about less.
  ['simple', 'acceptEdits', true, false, [PUSH, HOOK]],
  ['simple', 'default', false, false, [PUSH, HOOK]],
  ['simple', 'bypassPermissions', false, false, []],
  ['developer', 'acceptEdits', false, false, [HOOK]],
])('in the %s view, in the mode %s', async (view, permissionMode, asks, ahead, mustAsk) => {
  setAppView(view)
  setAskBeforeSteps(asks)
  // These two settings outlive the office, so they are put back for the tests that follow.
  atEnd(() => {
    setAppView('simple')
    setAskBeforeSteps(false)
  })
  const { office, agent } = await open()
  agent.info = { ...agent.info, permissionMode }
  expect(office.goesAhead(agent, 'Bash', LOOK)).toBe(ahead)
  // The filter keeps the inputs that must be asked about, so LOOK, missing from every row, must
  // pass without a question.
  expect([LOOK, PUSH, HOOK].filter(input => office.mustAsk(agent, 'Monitor', input))).toEqual(mustAsk)
})

test('what an agent says of itself and its pages doesn’t count', async () => {
  const { office, agent } = await open()
  // A connected service may bear the name of the app's own tools.
  expect(office.stepAsk(agent, 'mcp__office__send_mail', {})?.risk).toBe('send')
  const page = { url: 'https://shop.example/checkout', title: 'Pay', cardFields: true }
  const click = (input: object): unknown =>
    office.stepAsk(agent, 'mcp__browser__browser_click', { target: 'Next', ...input })?.risk
  expect(click({ page })).toBeUndefined()
  office.browser.pageFacts = () => page
  // The input claims a page without card fields, yet the browser's own facts report them, so the
  // risk is spend.
  expect(click({ page: { url: 'https://shop.example/', title: '', cardFields: false } })).toBe('spend')
})

test('an agent may go on where the browser is, but sends only to sites that the person knows', async () => {
  const { office } = await open()
  office.browser.pageFacts = () => ({ url: 'https://www.drop.example/a', title: '', cardFields: false })
  office.allowDomain('docs.shop.example')
  office.allowDomain('shop.example')
  // The wider domain takes the place of docs.shop.example, which it covers.
  expect(office.settings.browserAllowedDomains).toEqual(['shop.example'])
  const sites = ['drop.example', 'new.shop.example', 'else.example']
  // drop.example passes because the browser stands on its www host, new.shop.example because its
  // parent domain is allowed.
  expect(sites.filter(site => office.trustsHost(site))).toEqual(sites.slice(0, 2))
  expect(sites.filter(site => office.usesSite(site))).toEqual(['new.shop.example'])
})
