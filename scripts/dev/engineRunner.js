import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { PROJECT } from '../build/parts.js'

/** The engine exits with this when it wants to be started again. */
const START_AGAIN = 75

/**
 * Runs the engine, and ends this process when the engine is done. One that broke down is waited with until its code
 * has changed.
 *
 * @param {readonly string[]} args
 * @param {Readonly<Record<string, string>>} env
 */
export const engineRunner = (args, env) => {
  /** @type {import('node:child_process').ChildProcess | undefined} */
  let engine
  let again = false
  let ending = false

  const start = () => {
    again = false
    engine = spawn(
      process.execPath,
      [...NODE_OPTIONS, join(PROJECT, 'out/main/index.js'), ...args, '--from-source'],
      {
        env: { ...process.env, ...env, DORVU_DEV_RESTART: '1' },
        stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
        // In a group of its own it doesn't get the terminal's Ctrl+C, only this process's word to end.
        detached: process.platform !== 'win32',
      },
    )
    engine.once('exit', (code, signal) => {
      engine = undefined
      if (ending || (code === 0 && !again)) process.exit(code ?? 0)
      if (again || code === START_AGAIN) start()
      else
        console.log(
          `The engine ended with ${signal ?? `code ${code}`}. It starts again after the next change.`,
        )
    })
  }
  const askToEnd = () => {
    if (engine?.connected) engine.disconnect()
  }

  return {
    isRunning: () => engine !== undefined,
    restart: () => {
      again = true
      if (engine) askToEnd()
      else start()
    },
    end: () => {
      ending = true
      if (engine) askToEnd()
      else process.exit()
    },
  }
}

const NODE_OPTIONS = ['--enable-source-maps', '--import', new URL('endWithRunner.js', import.meta.url).href]
