import { useEffect } from 'react'

/** Does something now, and whenever the person comes back to the app. It has to keep its identity. */
export const useOnReturn = (run: () => unknown): void => {
  useEffect(() => {
    void run()
    const again = (): void => void run()
    window.addEventListener('focus', again)
    return () => window.removeEventListener('focus', again)
  }, [run])
}
