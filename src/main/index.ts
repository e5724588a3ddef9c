/** The engine, from start to quit. */
import { hasSwitch } from '../shell/commandLine'
import { startApp } from './app/startApp'
import { runCodexAdapter } from './office/pending'
import { relayStdio } from './runtimes/stdioRelay'

const exit = (code: number): void => process.exit(code)

if (hasSwitch('--mcp-bridge')) relayStdio(process.env.MCP_URL, exit)
else if (hasSwitch('--codex-acp')) runCodexAdapter(exit)
else await startApp()
