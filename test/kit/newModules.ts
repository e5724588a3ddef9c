/**
 * Runs first for every test file. One process runs many of them, so that packages load once; the project's own modules
 * start anew, with nothing left in them from the file before.
 */
import { vi } from 'vitest'

vi.resetModules()
