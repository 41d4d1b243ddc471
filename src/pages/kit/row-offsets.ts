/** Where each row of a long list lies: its measured height counts, or an estimate until it has been drawn. */
export class RowOffsets {
  private readonly heights: Float64Array
  /** One more than there are rows; the last one is the height of the whole list. */
  private readonly offsets: Float64Array

  constructor(heights: Float64Array) {
    this.heights = heights
    this.offsets = new Float64Array(heights.length + 1)
    this.add(0)
  }

  get total(): number {
    return this.offsets[this.heights.length]!
  }

  of(index: number): number {
    return this.offsets[index]!
  }

  /** The row that holds `y`, or the number of rows when `y` lies below them all. */
  at(y: number): number {
    let low = 0
    let high = this.heights.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.offsets[middle + 1]! > y) high = middle
      else low = middle + 1
    }
    return low
  }

  /** Takes the measured heights of neighbouring rows; answers whether anything moved. */
  measure(first: number, measured: number[]): boolean {
    const changed = measured.findIndex(
      (height, place) => Math.abs(height - this.heights[first + place]!) > 0.5,
    )
    if (changed < 0) return false
    this.heights.set(measured, first)
    this.add(first + changed)
    return true
  }

  private add(from: number): void {
    const { heights, offsets } = this
    for (let index = from; index < heights.length; index++)
      offsets[index + 1] = offsets[index]! + heights[index]!
  }
}
