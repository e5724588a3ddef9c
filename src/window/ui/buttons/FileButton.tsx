import { useRef } from 'react'
import type { ButtonProps } from './Button'
import { Button } from './Button'

type FileButtonProps = ButtonProps & { readonly onFiles: (files: readonly File[]) => void }

/** Opens the system's file chooser, for several files at once. */
export const FileButton = ({ onFiles, ...button }: FileButtonProps) => {
  const chooser = useRef<HTMLInputElement>(null)
  return (
    <>
      <Button {...button} onClick={() => chooser.current?.click()} />
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          onFiles([...(target.files ?? [])])
          target.value = '' // so that the same file can be chosen again
        }}
      />
    </>
  )
}
