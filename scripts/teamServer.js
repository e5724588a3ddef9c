/** `npm run team-server`: a team server on this computer, until it is ended. */
import { runnerImport } from 'vite'
import { PROJECT } from './build/parts.js'

process.chdir(PROJECT)
await runnerImport('./test/kit/teamServer/program.ts', { configFile: false, envDir: false, logLevel: 'warn' })
