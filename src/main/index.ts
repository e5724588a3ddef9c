/** The engine, from start to quit. */
import { hasSwitch } from '../shell/commandLine'
import { runCodexAdapter } from './office/pending'
import { relayStdio } from './runtimes/stdioRelay'
import { startApp } from './startApp'

const exit = (code: number): void => process.exit(code)

if (hasSwitch('--mcp-bridge')) relayStdio(process.env.MCP_URL, exit)
else if (hasSwitch('--codex-acp')) runCodexAdapter(exit)
else await startApp()
