/** The side of the square in which a photo is cropped, in pixels of the page. */
export const CROP_SIDE = 280
export const MAX_ZOOM = 4

const MAX_OUTPUT_SIDE = 1024

export interface Size {
  width: number
  height: number
}

/** How large the image shows (zoom 1 just covers the square) and how far it is moved from the middle. */
export interface Crop {
  zoom: number
  x: number
  y: number
}

export const CENTERED: Crop = { zoom: 1, x: 0, y: 0 }

export const coverScale = (image: Size) => CROP_SIDE / Math.min(image.width, image.height)

const clamp = (value: number, lowest: number, highest: number) => Math.min(highest, Math.max(lowest, value))

/** Keeps the image covering the whole square. */
export function clampCrop(image: Size, { zoom, x, y }: Crop): Crop {
  const scale = coverScale(image) * zoom
  const room = (side: number) => Math.max(0, (side * scale - CROP_SIDE) / 2)
  return {
    zoom,
    x: clamp(x, -room(image.width), room(image.width)),
    y: clamp(y, -room(image.height), room(image.height)),
  }
}

/** Zooms about the middle of the square: what was there stays there. */
export function zoomTo(image: Size, crop: Crop, wanted: number): Crop {
  const zoom = clamp(wanted, 1, MAX_ZOOM)
  const ratio = zoom / crop.zoom
  return clampCrop(image, { zoom, x: crop.x * ratio, y: crop.y * ratio })
}

/** The square of the image that lies in the crop, and the side of the picture made of it. */
export function cropSource(
  image: Size,
  { zoom, x, y }: Crop,
): { x: number; y: number; side: number; output: number } {
  const scale = coverScale(image) * zoom
  const side = CROP_SIDE / scale
  const corner = (length: number, offset: number) =>
    clamp((length - side) / 2 - offset / scale, 0, Math.max(0, length - side))
  return {
    x: corner(image.width, x),
    y: corner(image.height, y),
    side,
    output: clamp(Math.round(side), 1, MAX_OUTPUT_SIDE),
  }
}
