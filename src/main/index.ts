/** The engine, from start to quit. Each way to run it reads only the code it needs. */
import { CODEX_ACP_SWITCH, hasSwitch } from '../shell/commandLine'

const exit = (code: number): void => process.exit(code)

if (hasSwitch('--mcp-bridge')) {
  const { relayStdio } = await import('./runtimes/stdioRelay')
  relayStdio(process.env.MCP_URL, exit)
} else if (hasSwitch(CODEX_ACP_SWITCH)) {
  const { runCodexAdapter } = await import('./runtimes/acp/codexAdapter')
  await runCodexAdapter(exit)
} else if (hasSwitch('--only-load')) {
  // A new build is loaded once to see that it can be, before it takes the place of the running one.
  await Promise.all([import('./app/startApp'), import('./app/startWork')])
  exit(0)
} else {
  const { startApp } = await import('./app/startApp')
  await startApp()
}
