/** The icons of the library that the program uses. Only these are bundled: add the names of others here. */
const files = import.meta.glob<string>(
  [
    './{activity,arrow-down,arrow-up,audio-lines,audio-waveform,bandage,bookmark,bookmark-plus,brush}.svg',
    './{chart-column,chart-spline,check,chevron-down,chevron-left,chevron-right,chevron-up}.svg',
    './{chevrons-left,chevrons-right,circle,circle-alert,circle-help,clipboard,clipboard-paste,clock}.svg',
    './{cloud,copy,corner-down-right,crop,download,ear,ellipsis,ellipsis-vertical,eye,eye-off}.svg',
    './{fast-forward,file-audio,file-music,file-plus,film,flag,flip-vertical-2,folder,folder-open}.svg',
    './{folder-plus,gauge,grip-vertical,hard-drive,headphones,history,info,keyboard,lasso,layers}.svg',
    './{layout-grid,link,list-filter,list-music,list-plus,lock,log-in,log-out,magnet,maximize-2,menu}.svg',
    './{mic,minimize-2,minus,monitor,monitor-play,moon,move,move-horizontal,music,panel-bottom}.svg',
    './{panel-left,panel-right,pause,pencil,pin,play,plus,power,redo-2,refresh-cw,repeat,rewind}.svg',
    './{rotate-ccw,save,scissors,search,settings,skip-back,skip-forward,slice,sliders-horizontal}.svg',
    './{sliders-vertical,sparkles,square,square-dashed,star,sun,text-cursor,trash-2,triangle-alert}.svg',
    './{undo-2,unlock,upload,user,video-off,volume-2,volume-x,wand-sparkles,waves,x,zoom-in,zoom-out}.svg',
  ],
  { base: '/node_modules/lucide-static/icons', query: '?raw', import: 'default', eager: true },
);

/** Returns the shapes of a library icon as SVG markup, or undefined if it isn't bundled. */
export function findLibraryIcon(name: string): string | undefined {
  return /<svg[^>]*>(.*)<\/svg>/s.exec(files[`./${name}.svg`])?.[1];
}
