/** Places that the weather knows by itself, and the spelling of city names. */

export interface WeatherCity {
  readonly city: string;
  readonly lat: number;
  readonly lon: number;
}

/** By time zone. Some cities stand under two zones: the first one gives the English name. */
export const TIMEZONE_CITIES: ReadonlyMap<string, WeatherCity> = new Map([
  ["Asia/Shanghai", { city: "上海", lat: 31.23, lon: 121.47 }],
  ["Asia/Chongqing", { city: "重庆", lat: 29.56, lon: 106.55 }],
  ["Asia/Chungking", { city: "重庆", lat: 29.56, lon: 106.55 }],
  ["Asia/Harbin", { city: "哈尔滨", lat: 45.8, lon: 126.53 }],
  ["Asia/Urumqi", { city: "乌鲁木齐", lat: 43.83, lon: 87.62 }],
  ["Asia/Kashgar", { city: "喀什", lat: 39.47, lon: 75.99 }],
  ["Asia/Hong_Kong", { city: "香港", lat: 22.32, lon: 114.17 }],
  ["Asia/Macau", { city: "澳门", lat: 22.2, lon: 113.55 }],
  ["Asia/Taipei", { city: "台北", lat: 25.03, lon: 121.57 }],
  ["Asia/Tokyo", { city: "东京", lat: 35.68, lon: 139.69 }],
  ["Asia/Seoul", { city: "首尔", lat: 37.57, lon: 126.98 }],
  ["Asia/Singapore", { city: "新加坡", lat: 1.35, lon: 103.82 }],
  ["Asia/Kuala_Lumpur", { city: "吉隆坡", lat: 3.14, lon: 101.69 }],
  ["Asia/Bangkok", { city: "曼谷", lat: 13.76, lon: 100.5 }],
  ["Asia/Ho_Chi_Minh", { city: "胡志明市", lat: 10.82, lon: 106.63 }],
  ["Asia/Jakarta", { city: "雅加达", lat: -6.21, lon: 106.85 }],
  ["Asia/Manila", { city: "马尼拉", lat: 14.6, lon: 120.98 }],
  ["Asia/Kolkata", { city: "加尔各答", lat: 22.57, lon: 88.36 }],
  ["Asia/Calcutta", { city: "加尔各答", lat: 22.57, lon: 88.36 }],
  ["Asia/Karachi", { city: "卡拉奇", lat: 24.86, lon: 67.01 }],
  ["Asia/Dubai", { city: "迪拜", lat: 25.2, lon: 55.27 }],
  ["Asia/Jerusalem", { city: "耶路撒冷", lat: 31.78, lon: 35.22 }],
  ["Asia/Riyadh", { city: "利雅得", lat: 24.71, lon: 46.68 }],
  ["Australia/Sydney", { city: "悉尼", lat: -33.87, lon: 151.21 }],
  ["Australia/Melbourne", { city: "墨尔本", lat: -37.81, lon: 144.96 }],
  ["Australia/Perth", { city: "珀斯", lat: -31.95, lon: 115.86 }],
  ["Pacific/Auckland", { city: "奥克兰", lat: -36.85, lon: 174.76 }],
  ["Europe/London", { city: "伦敦", lat: 51.51, lon: -0.13 }],
  ["Europe/Dublin", { city: "都柏林", lat: 53.35, lon: -6.26 }],
  ["Europe/Paris", { city: "巴黎", lat: 48.86, lon: 2.35 }],
  ["Europe/Berlin", { city: "柏林", lat: 52.52, lon: 13.4 }],
  ["Europe/Amsterdam", { city: "阿姆斯特丹", lat: 52.37, lon: 4.9 }],
  ["Europe/Brussels", { city: "布鲁塞尔", lat: 50.85, lon: 4.35 }],
  ["Europe/Zurich", { city: "苏黎世", lat: 47.38, lon: 8.54 }],
  ["Europe/Madrid", { city: "马德里", lat: 40.42, lon: -3.7 }],
  ["Europe/Lisbon", { city: "里斯本", lat: 38.72, lon: -9.14 }],
  ["Europe/Rome", { city: "罗马", lat: 41.9, lon: 12.5 }],
  ["Europe/Stockholm", { city: "斯德哥尔摩", lat: 59.33, lon: 18.07 }],
  ["Europe/Oslo", { city: "奥斯陆", lat: 59.91, lon: 10.75 }],
  ["Europe/Copenhagen", { city: "哥本哈根", lat: 55.68, lon: 12.57 }],
  ["Europe/Helsinki", { city: "赫尔辛基", lat: 60.17, lon: 24.94 }],
  ["Europe/Warsaw", { city: "华沙", lat: 52.23, lon: 21.01 }],
  ["Europe/Prague", { city: "布拉格", lat: 50.08, lon: 14.44 }],
  ["Europe/Vienna", { city: "维也纳", lat: 48.21, lon: 16.37 }],
  ["Europe/Athens", { city: "雅典", lat: 37.98, lon: 23.73 }],
  ["Europe/Istanbul", { city: "伊斯坦布尔", lat: 41.01, lon: 28.98 }],
  ["Europe/Moscow", { city: "莫斯科", lat: 55.76, lon: 37.62 }],
  ["America/New_York", { city: "纽约", lat: 40.71, lon: -74.01 }],
  ["America/Toronto", { city: "多伦多", lat: 43.65, lon: -79.38 }],
  ["America/Chicago", { city: "芝加哥", lat: 41.88, lon: -87.63 }],
  ["America/Denver", { city: "丹佛", lat: 39.74, lon: -104.98 }],
  ["America/Phoenix", { city: "凤凰城", lat: 33.45, lon: -112.07 }],
  ["America/Los_Angeles", { city: "洛杉矶", lat: 34.05, lon: -118.24 }],
  ["America/Vancouver", { city: "温哥华", lat: 49.28, lon: -123.12 }],
  ["America/Mexico_City", { city: "墨西哥城", lat: 19.43, lon: -99.13 }],
  ["America/Bogota", { city: "波哥大", lat: 4.71, lon: -74.07 }],
  ["America/Sao_Paulo", { city: "圣保罗", lat: -23.55, lon: -46.63 }],
  ["America/Buenos_Aires", { city: "布宜诺斯艾利斯", lat: -34.6, lon: -58.38 }],
  ["America/Argentina/Buenos_Aires", { city: "布宜诺斯艾利斯", lat: -34.6, lon: -58.38 }],
  ["Africa/Cairo", { city: "开罗", lat: 30.04, lon: 31.24 }],
  ["Africa/Lagos", { city: "拉各斯", lat: 6.52, lon: 3.38 }],
  ["Africa/Nairobi", { city: "内罗毕", lat: -1.29, lon: 36.82 }],
  ["Africa/Johannesburg", { city: "约翰内斯堡", lat: -26.2, lon: 28.05 }],
]);

const SIMPLIFIED_NAMES = new Map([
  ["臺北", "台北"],
  ["臺中", "台中"],
  ["臺南", "台南"],
]);

/** Each traditional character, followed by its simplified form. */
const SIMPLIFIED_PAIRS =
  "臺台 灣湾 門门 園园 東东 陽阳 縣县 區区 廣广 龍龙 鳳凤 雲云 嶺岭 豐丰 雙双 蘇苏 鹽盐 漢汉 寧宁 貴贵 遼辽 陝陕 馬马 鶯莺 壽寿 廈厦 澤泽 蘭兰 峽峡 頭头 岡冈 嶼屿 濱滨 滬沪 鄭郑 開开 關关 陰阴 長长 興兴 慶庆 寶宝 雞鸡 鶴鹤 崗岗 撫抚 錦锦 營营 鐵铁 濟济 煙烟 濰潍 棗枣 莊庄 臨临 鎮镇 揚扬 連连 紹绍 溫温 麗丽 閩闽 遠远 欽钦 賀贺 瓊琼 亞亚 綿绵 賓宾 瀘泸 樂乐 內内 聖圣 達达 義义 畢毕 節节 銅铜 滄沧 肅肃 張张 涼凉 隴陇 爾尔 齊齐 綏绥 瀋沈 順顺 盤盘 蘆芦 島岛 邊边 烏乌 彥彦 吳吴 衛卫 魯鲁 瑪玛 薩萨 則则 蓮莲";

const SIMPLIFIED_CHARACTERS = new Map(SIMPLIFIED_PAIRS.split(" ").map(([from = "", to = ""]) => [from, to]));

export function toSimplifiedChinese(text: string): string {
  return (
    SIMPLIFIED_NAMES.get(text) ??
    Array.from(text, (character) => SIMPLIFIED_CHARACTERS.get(character) ?? character).join("")
  );
}
