import { spawnSync } from 'node:child_process'

/** Whether a process runs. One that has ended but wasn't collected yet has the state Z. */
export const isRunning = (pid: number | string): boolean =>
  /^\s*[^Z\s]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout)
