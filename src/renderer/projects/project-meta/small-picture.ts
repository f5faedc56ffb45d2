/** The largest size in which the picture is shown, on a high-resolution screen. */
const EDGE_PX = 128

/** Returns a picture as a data URL. It is scaled down, because it is sent with every list of projects. */
export async function toSmallPicture(file: Blob): Promise<string> {
  const url = URL.createObjectURL(file)
  try {
    const picture = new Image()
    picture.src = url
    await picture.decode()
    const { naturalWidth, naturalHeight } = picture
    const scale = EDGE_PX / Math.max(naturalWidth, naturalHeight)
    // Only vector graphics get better when they are enlarged.
    const shrink = file.type === 'image/svg+xml' ? scale : Math.min(scale, 1)
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.round(naturalWidth * shrink))
    canvas.height = Math.max(1, Math.round(naturalHeight * shrink))
    canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL('image/webp')
  } catch {
    throw new Error('This file holds no picture that can be read.')
  } finally {
    URL.revokeObjectURL(url)
  }
}
