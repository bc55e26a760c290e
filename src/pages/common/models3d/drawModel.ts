import { movePoint, turned } from './matrices'
import type { Model, Surface } from './readGlb'

/** How far off the eye is, as a multiple of the model's radius. */
const DISTANCE = 3.6
const LIGHT = normalOf(0.35, 0.5, 1)
/** What the light doesn't reach. */
const SHADE = 0.35

/** The size of the picture, and where the eye stands, in radians. */
export interface ModelSight {
  readonly width: number
  readonly height: number
  readonly about: number
  readonly tilt: number
}

export interface ModelPicture {
  readonly width: number
  readonly height: number
  /** Red, green, blue and opacity of each point. */
  readonly colors: Uint8ClampedArray<ArrayBuffer>
}

interface Canvas extends ModelPicture {
  /** How near the nearest surface is at each point. */
  readonly nearness: Float32Array
}

/** It needs no graphics card: browsers on computers without a usable one have no other way to draw in space. */
export function drawModel(model: Model, { width, height, about, tilt }: ModelSight): ModelPicture {
  const colors = new Uint8ClampedArray(width * height * 4)
  const canvas = { width, height, colors, nearness: new Float32Array(width * height) }
  for (const surface of model.surfaces) paintSurface(canvas, model, surface, about, tilt)
  return { width, height, colors }
}

function paintSurface(
  canvas: Canvas,
  { center: [cx, cy, cz], radius }: Model,
  { corners, color }: Surface,
  about: number,
  tilt: number,
): void {
  const { width, height } = canvas
  const turn = turned(about, tilt)
  const scale = (Math.min(width, height) / 2) * (DISTANCE - 1) * 0.98
  const place = (index: number) => {
    const [x = 0, y = 0, z = 0] = [corners[index], corners[index + 1], corners[index + 2]]
    const [right, up, near] = movePoint(turn, (x - cx) / radius, (y - cy) / radius, (z - cz) / radius)
    return [right, up, near] as const
  }
  for (let index = 0; index < corners.length; index += 9) {
    const [a, b, c] = [place(index), place(index + 3), place(index + 6)]
    const [ux, uy, uz, vx, vy, vz] = [b[0] - a[0], b[1] - a[1], b[2] - a[2], c[0] - a[0], c[1] - a[1], c[2] - a[2]]
    const normal = normalOf(uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx)
    const facing = Math.abs(normal[0] * LIGHT[0] + normal[1] * LIGHT[1] + normal[2] * LIGHT[2])
    const brightness = 255 * (SHADE + (1 - SHADE) * facing)
    const onScreen = ([right, up, near]: readonly [number, number, number]): Point => {
      const nearness = 1 / (DISTANCE - near)
      return [width / 2 + right * scale * nearness, height / 2 - up * scale * nearness, nearness]
    }
    const [red, green, blue] = color
    paintTriangle(
      canvas,
      [onScreen(a), onScreen(b), onScreen(c)],
      [red * brightness, green * brightness, blue * brightness],
    )
  }
}

/** Across, down, and how near it is. */
type Point = readonly [x: number, y: number, nearness: number]

function paintTriangle(canvas: Canvas, [a, b, c]: readonly [Point, Point, Point], color: Surface['color']): void {
  const { width, height, colors, nearness } = canvas
  const area = (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0])
  if (!area) return
  const lastRow = Math.min(height - 1, Math.ceil(Math.max(a[1], b[1], c[1])))
  const lastColumn = Math.min(width - 1, Math.ceil(Math.max(a[0], b[0], c[0])))
  for (let y = Math.max(0, Math.floor(Math.min(a[1], b[1], c[1]))); y <= lastRow; y++) {
    for (let x = Math.max(0, Math.floor(Math.min(a[0], b[0], c[0]))); x <= lastColumn; x++) {
      // The shares of the corners in this point; one below zero lies outside.
      const ofB = ((x - a[0]) * (c[1] - a[1]) - (y - a[1]) * (c[0] - a[0])) / area
      const ofC = ((b[0] - a[0]) * (y - a[1]) - (b[1] - a[1]) * (x - a[0])) / area
      const ofA = 1 - ofB - ofC
      if (ofA < 0 || ofB < 0 || ofC < 0) continue
      const near = ofA * a[2] + ofB * b[2] + ofC * c[2]
      const point = y * width + x
      if (near <= (nearness[point] ?? 0)) continue
      nearness[point] = near
      colors[4 * point] = color[0]
      colors[4 * point + 1] = color[1]
      colors[4 * point + 2] = color[2]
      colors[4 * point + 3] = 255
    }
  }
}

function normalOf(x: number, y: number, z: number): readonly [number, number, number] {
  const length = Math.hypot(x, y, z) || 1
  return [x / length, y / length, z / length]
}
