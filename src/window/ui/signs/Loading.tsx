import './Loading.css'

/** Along the top edge of what is loading, when nobody knows how long it takes. */
export const LoadingLine = () => <progress className="loading-line" aria-label="Loading" />

/** Stands for a line of text that is on its way. */
export const Skeleton = ({ width = '100%' }: { readonly width?: string }) => (
  <span className="skeleton" style={{ width }} aria-hidden="true" />
)

/** The same with the height of that line, so that nothing moves when it comes. */
export const SkeletonLine = ({ width }: { readonly width: string }) => (
  <span className="skeleton-line">
    <Skeleton width={width} />
  </span>
)
