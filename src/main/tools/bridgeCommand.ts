import { join } from 'node:path'
import { PACKAGED } from '../../shared/app/build'
import { keepAs } from '../files/replaceFile'
import { relayStdio } from '../runtimes/stdioRelay'

/** How an agent starts a tool server as a program, in the form that the Agent Client Protocol has for it. */
type BridgeCommand = {
  readonly command: string
  readonly args: readonly string[]
  readonly env: readonly { readonly name: string; readonly value: string }[]
}

/**
 * The command that relays standard input and output to one address of the `McpHost`. An installed app does it
 * itself. A run from source, whose build may change at any moment, leaves a script for it in the user-data folder.
 */
export const bridgeCommand = (dataDir: string, url: string, packaged: boolean = PACKAGED): BridgeCommand => ({
  command: process.execPath,
  args: packaged ? [...process.argv.slice(1, 2), '--mcp-bridge'] : [relayScript(dataDir)],
  env: [{ name: 'MCP_URL', value: url }],
})

const SCRIPT = `// Relays MCP over stdio to the app's local MCP endpoint (MCP_URL). Written by the app.
;(${relayStdio.toString()})(process.env.MCP_URL, code => process.exit(code))
`

/** The script's path. It is written where it is missing or comes from another build. */
const relayScript = (dataDir: string): string => {
  const file = join(dataDir, 'mcp-bridge.cjs')
  keepAs(file, SCRIPT)
  return file
}
