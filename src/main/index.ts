/** The engine, from start to quit. */
import { hasSwitch } from '../shell/commandLine'
import { startApp } from './app/startApp'
import { CODEX_ACP_SWITCH, runCodexAdapter } from './runtimes/acp/codexAdapter'
import { relayStdio } from './runtimes/stdioRelay'

const exit = (code: number): void => process.exit(code)

if (hasSwitch('--mcp-bridge')) relayStdio(process.env.MCP_URL, exit)
else if (hasSwitch(CODEX_ACP_SWITCH)) await runCodexAdapter(exit)
// A new build is loaded once to see that it can be, before it takes the place of the running one.
else if (hasSwitch('--only-load')) exit(0)
else await startApp()
