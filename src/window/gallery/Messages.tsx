/*
 * Shows what the app tells the user: banners in their tones, toasts, loading lines, an empty place
 * and meters. It is all fixed markup without state, and the buttons have no handlers, so nothing
 * here can be dismissed.
 */
import { AvatarShape } from '../ui/signs/AvatarShape'
import { Banner } from '../ui/Banner'
import { Button } from '../ui/buttons/Button'
import { Empty } from '../ui/Empty'
import { Icon } from '../ui/signs/Icon'
import { LoadingLine, Skeleton } from '../ui/signs/Loading'
import { Meter } from '../ui/signs/Meter'
import { Toast } from '../ui/overlays/Toast'

/**
 * The toasts stand right in the page, without the `Toasts` that holds them in `TryIt`. The small
 * avatar keeps the proportion used in `Marks`: 18 times 0.56 is about 10, the size of its icon.
 * Meters take a fraction, so 0.84 is the 84% that the banner speaks of, and 1 is a full one.
 */
export const Messages = () => (
  <>
    <Banner
      actions={
        <>
          <Button kind="quiet" size="small">
            Not now
          </Button>
          <Button size="small">Give each card its own branch</Button>
        </>
      }
    >
      Cards here all edit the same files, so cards running at once can break each other.
    </Banner>
    <Banner tone="info">A newer version is ready.</Banner>
    <Banner tone="warn">The sprint has used 84% of its budget.</Banner>
    <Banner tone="danger" actions={<Button size="small">Retry</Button>}>
      Couldn’t read the repository: permission denied.
    </Banner>
    <div className="sheet-row">
      <Toast icon="done">Ines is in Stillpoint’s library.</Toast>
      <Toast>
        <AvatarShape color="#4f8cf0" size={18}>
          <Icon name="agent-coder" size={10} />
        </AvatarShape>
        Mika needs you
        <Button kind="quiet" size="small">
          Open
        </Button>
      </Toast>
    </div>
    <div className="sheet-columns">
      <div className="card sheet-loading">
        <LoadingLine />
        <div>
          <Skeleton width="60%" />
          <Skeleton width="92%" />
          <Skeleton width="76%" />
        </div>
      </div>
      <div className="card">
        <Empty icon="documents" title="No documents yet">
          <p>Documents your agents write appear here.</p>
        </Empty>
      </div>
      <div className="sheet-stack">
        <Meter label="Done" value={0.46} tone="ok" />
        <Meter label="Budget" value={0.84} tone="warn" />
        <Meter label="Limit" value={1} tone="danger" />
      </div>
    </div>
  </>
)
