/*
 * Checks how Codex's limits become windows, what the probe answers when calls succeed, fail or
 * stay silent, and which sign-in links are refused. The first table calls `chatgptWindows`
 * directly. The other tests start an `acpStandIn`, whose play is keyed by request name, and pass
 * its `bin` where the program's path goes.
 */
import { expect, test } from 'vitest'
import { acpStandIn, type Play } from '../../../../test/kit/acpStandIn'
import { startCodexLogin } from './login'
import { chatgptWindows, probeCodex } from './probe'

// No row gives a duration, so place and plan decide the name. 130 is capped at 100, and a reset of
// 0 is left out.
test.each([
  [{ limitId: 'other', primary: { usedPercent: 1 } }, []],
  [
    { planType: 'free', primary: { usedPercent: 130, resetsAt: 0 } },
    [{ id: 'primary', label: 'Monthly', utilization: 100 }],
  ],
  [
    { primary: { usedPercent: 5, resetsAt: 60 }, secondary: { usedPercent: 7 } },
    [
      { id: 'five_hour', label: '5-hour', utilization: 5, resetsAt: '1970-01-01T00:01:00.000Z' },
      { id: 'seven_day', label: 'Weekly', utilization: 7 },
    ],
  ],
])('the limits of %j', (snapshot, windows) => expect(chatgptWindows(snapshot)).toEqual(windows))

const account = (type: string): Play => ({ 'account/read': [[{ result: { account: { type } } }]] })

test.each<[Play, object]>([
  [account('apiKey'), { kind: 'connected', plan: 'OpenAI API key', billedPerToken: true }],
  [
    { ...account('chatgpt'), 'account/rateLimits/read': [[{ error: { message: 'No route' } }]] },
    { kind: 'unclear' },
  ],
  [
    { initialize: [[{ complain: 'Broken', exit: 1 }]] },
    { message: expect.stringContaining("Codex didn't start.") },
  ],
])('a probe always answers: %#', async (play, probe) =>
  expect(await probeCodex((await acpStandIn(play)).bin, process.env)).toMatchObject(probe),
)

test('a Codex that never answers is given up', async () => {
  // An empty script for `initialize` leaves it unanswered, so the 50 ms limit ends the probe.
  const { bin } = await acpStandIn({ initialize: [[]] })
  expect(await probeCodex(bin, process.env, 50)).toEqual({
    kind: 'problem',
    message: 'Codex took too long to answer.',
  })
})

// In turn: not https, a user name before the host, and a host that only begins like the right one.
test.each(['http://auth.openai.com/a', 'https://me@auth.openai.com/a', 'https://openai.com.evil.example/a'])(
  'a sign-in that leads to %s is called off',
  async authUrl => {
    const codex = await acpStandIn({
      'account/login/start': [[{ result: { type: 'chatgpt', loginId: 'one', authUrl } }]],
    })
    const { link, done } = startCodexLogin(codex.bin, process.env)
    await expect(link).rejects.toThrow("Codex couldn't start sign-in.")
    await expect(done).rejects.toThrow('Codex returned an invalid sign-in link.')
    await expect.poll(() => codex.heard('account/login/cancel')).toEqual([{ loginId: 'one' }])
  },
)
