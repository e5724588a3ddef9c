import { Banner } from '../../ui/Banner'

/** Stands for what the engine hasn't answered yet, or says why it can't. */
export const Awaited = ({ error }: { readonly error: string | undefined }) =>
  error ? <Banner tone="danger">{error}</Banner> : <p className="muted">Loading…</p>
