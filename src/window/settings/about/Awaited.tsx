import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'

type AwaitedProps = {
  readonly error: string | undefined
  /** Asks again, where another answer may come. */
  readonly onRetry?: () => void
}

/** Stands for what the engine hasn't answered yet, or says why it can't. */
export const Awaited = ({ error, onRetry }: AwaitedProps) =>
  error ? (
    <Banner
      tone="danger"
      actions={
        onRetry && (
          <Button size="small" onClick={onRetry}>
            Retry
          </Button>
        )
      }
    >
      {error}
    </Banner>
  ) : (
    <p className="muted">Loading…</p>
  )
