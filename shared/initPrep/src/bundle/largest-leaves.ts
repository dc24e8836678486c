import { compareInventoryItems, type InventoryLeaf } from "./inventory-leaf.ts";

export interface LargestLeaves {
  offer(leaf: InventoryLeaf): void;
  /** The largest first. */
  list(): InventoryLeaf[];
}

/** Keeps only the largest leaves, however many are offered. */
export function createLargestLeaves(capacity: number): LargestLeaves {
  // A heap: the children of i stand at 2i + 1 and 2i + 2, the worst leaf at 0.
  const heap: InventoryLeaf[] = [];
  return { offer, list: () => heap.toSorted(compareInventoryItems) };

  function offer(leaf: InventoryLeaf): void {
    if (heap.length < capacity) {
      heap.push(leaf);
      bubbleWorseItemUp(heap.length - 1);
    } else if (isWorse(heap[0]!, leaf)) {
      heap[0] = leaf;
      bubbleBetterReplacementDown();
    }
  }

  function bubbleWorseItemUp(start: number): void {
    let index = start;
    while (index > 0) {
      const parent = Math.floor((index - 1) / 2);
      if (!isWorse(heap[index]!, heap[parent]!)) return;
      swap(index, parent);
      index = parent;
    }
  }

  function bubbleBetterReplacementDown(): void {
    let index = 0;
    while (true) {
      let worst = index;
      for (const child of [2 * index + 1, 2 * index + 2]) {
        if (child < heap.length && isWorse(heap[child]!, heap[worst]!)) worst = child;
      }
      if (worst === index) return;
      swap(index, worst);
      index = worst;
    }
  }

  function swap(a: number, b: number): void {
    [heap[a], heap[b]] = [heap[b]!, heap[a]!];
  }
}

function isWorse(a: InventoryLeaf, b: InventoryLeaf): boolean {
  return compareInventoryItems(a, b) > 0;
}
