import './Spinner.css'

/** Turns while something runs whose end the person will see. The words beside it say what. */
export const Spinner = () => <span className="spinner" aria-hidden="true" />
