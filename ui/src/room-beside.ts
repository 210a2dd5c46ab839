/** Whether there is room beside a list to show one of its entries unasked. */
export const hasRoomBeside = (): boolean => matchMedia('(width >= 960px)').matches;
