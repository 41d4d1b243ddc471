/**
 * Where each row of a long list lies. A row that turns out taller moves all rows below it: rather than writing every
 * offset again, what they moved by is kept beside them, for all rows from `moved` on.
 */
export class RowOffsets {
  private readonly offsets: Float64Array
  private moved: number
  private by = 0

  /** Takes the height of each row, measured or estimated. */
  constructor(private readonly heights: Float64Array) {
    this.offsets = new Float64Array(heights.length + 1)
    for (let index = 0; index < heights.length; index++) {
      this.offsets[index + 1] = this.offsets[index]! + heights[index]!
    }
    this.moved = this.offsets.length
  }

  get total(): number {
    return this.of(this.heights.length)
  }

  of(index: number): number {
    return this.offsets[index]! + (index >= this.moved ? this.by : 0)
  }

  /** The row that holds `y`, or the number of rows when `y` lies below them all. */
  at(y: number): number {
    let low = 0
    let high = this.heights.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.of(middle + 1) > y) high = middle
      else low = middle + 1
    }
    return low
  }

  /** Takes a row's measured height; answers whether the rows below it moved. */
  measure(index: number, height: number): boolean {
    const change = height - this.heights[index]!
    if (Math.abs(change) <= 0.5) return false
    this.heights[index] = height
    this.moveFrom(index + 1)
    this.by += change
    return true
  }

  private moveFrom(start: number): void {
    for (let index = this.moved; index < start; index++) this.offsets[index]! += this.by
    for (let index = start; index < this.moved; index++) this.offsets[index]! -= this.by
    this.moved = start
  }
}
