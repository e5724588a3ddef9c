/** Puts pictures on the system's clipboard. Only a page can reach it, and only while it has the focus. */
import type { Session } from './devtools'
import { contentType } from './contentType'
import type { SeenFile } from './fileScheme'

/** Copies an image file as PNG, which every program takes. Gives false when the browser can't read it as an image. */
export const copyPicture = async (session: Session, file: SeenFile): Promise<boolean> => {
  const picture = await file.read()
  const address = `data:${contentType(file.name)};base64,${picture.toString('base64')}`
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: `(${COPY})(${JSON.stringify(address)})`,
    awaitPromise: true,
    returnByValue: true,
  })
  if (exceptionDetails) throw new Error("The clipboard can't be used right now.")
  return result.value === true
}

const COPY = `async address => {
  const image = new Image()
  image.src = address
  try {
    await image.decode()
  } catch {
    return false
  }
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
  canvas.getContext('2d').drawImage(image, 0, 0)
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })])
  return true
}`
