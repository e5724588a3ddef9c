import './Kbd.css'

/** Keys pressed together, each as a cap. */
export const Kbd = ({ keys }: { readonly keys: readonly string[] }) => (
  <span className="keys">
    {keys.map(key => (
      <kbd key={key} className="key">
        {key}
      </kbd>
    ))}
  </span>
)
