import './DropHint.css'

/** Lies over what takes the files that are held over it. */
export const DropHint = ({ children }: { readonly children: string }) => (
  <div className="drop-hint">{children}</div>
)
