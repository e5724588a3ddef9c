import { PRODUCT_ID, PRODUCT_NAME } from '../../../shared/app/brand'
import type { Environment } from '../../runtimes/installFolders'
import { withoutStartOptions } from '../../runtimes/installFolders'

/** What the app itself was started with. A copy of it that the person starts in the terminal is their own. */
const OWN_SWITCHES = new RegExp(`^(${PRODUCT_ID}_|DORVU_|HIDDEN_WINDOW$|WINDOW_DEV_URL$)`, 'i')

/** The environment of the person's shell. */
export const shellEnv = (): Environment => ({
  ...Object.fromEntries(
    Object.entries(withoutStartOptions(process.env)).filter(([name]) => !OWN_SWITCHES.test(name)),
  ),
  TERM: 'xterm-256color',
  COLORTERM: 'truecolor',
  TERM_PROGRAM: PRODUCT_NAME,
  LANG: process.env.LANG || 'en_US.UTF-8',
})
