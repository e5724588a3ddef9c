import { raise } from '../../app/appEvents'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'

/** Says on a form why what the project's folder brings isn't in force, and leads to the question about it. */
export const UntrustedFolder = () => (
  <Banner
    tone="warn"
    actions={
      <Button size="small" onClick={() => raise('app:trust-folder')}>
        Trust this folder…
      </Button>
    }
  >
    This folder isn't trusted yet, so the commands and permission modes it brings don't count.
  </Banner>
)
