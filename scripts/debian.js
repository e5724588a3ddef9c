import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'

/** Whether the system's packages can be installed without asking anyone: as root, on Debian. */
export const canInstall = () => {
  try {
    return process.getuid?.() === 0 && /^ID=debian$/m.test(readFileSync('/etc/os-release', 'utf8'))
  } catch {
    return false // Another system.
  }
}

/**
 * Apt tells of a failure itself, and callers look for what they wanted.
 *
 * @param {readonly string[]} packages
 */
export const installOnDebian = packages => {
  console.log(`Installing ${packages.join(', ')}.`)
  /** @param {readonly string[]} args */
  const apt = (...args) =>
    spawnSync('apt-get', ['-qq', '-o', 'DPkg::Lock::Timeout=300', ...args], {
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      stdio: ['ignore', 'ignore', 'inherit'],
    })
  apt('update')
  apt('install', '--yes', '--no-install-recommends', ...packages)
}
