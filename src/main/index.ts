/** The engine, from start to quit. */
import { hasSwitch } from '../shell/commandLine'
import { startApp } from './app/startApp'
import { CODEX_ACP_SWITCH, runCodexAdapter } from './runtimes/acp/codexAdapter'
import { relayStdio } from './runtimes/stdioRelay'

const exit = (code: number): void => process.exit(code)

if (hasSwitch('--mcp-bridge')) relayStdio(process.env.MCP_URL, exit)
else if (hasSwitch(CODEX_ACP_SWITCH)) await runCodexAdapter(exit)
else await startApp()
