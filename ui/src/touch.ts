/** On a phone or tablet, whose keyboard covers half of the page. */
export const hasTouchScreen = (): boolean => matchMedia('(pointer: coarse)').matches;
